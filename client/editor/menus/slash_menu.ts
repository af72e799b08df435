/*
 * Runs the menu of commands at the caret in one of two modes. Without a query it shows categories
 * and the commands of the active one; with a query it shows a flat list of matches. Each call of
 * `show` passes through the same path: `open` gathers the commands the first time, `find` narrows
 * them and resets the highlight, and `draw` builds the popup from the fields. Keys and pointer
 * change those fields and then draw again.
 */
import { createElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { moveActiveIndex } from "#client/ui/popups/suggestion_list.tsx";
import { CommandLookup } from "../commands/command_lookup.ts";
import { getCommandsThatMatchFilter } from "../commands/matching_commands.ts";
import type { SlashCommand } from "../commands/slash_command.ts";
import { SlashCommandController } from "../commands/slash_command_controller.ts";
import { hideAtCaret, showAtCaret } from "../line/caret_popup.tsx";
import type { Lookup, LookupPopup } from "../line/input/inline_lookup.ts";
import type { CaretMenuOptions } from "./caret_menus.ts";
import { type CommandCategory, categoriesOf } from "./command_categories.ts";
import { CommandCategories, CommandList } from "./command_lists.tsx";

/** The commands at the caret. At first by category; what is typed then finds them by name. */
export class SlashMenu implements LookupPopup {
  /**
   * Doubles as the sign that the menu is open: `show` opens only while it is unset, and `draw`
   * does nothing without it.
   */
  private anchor?: DOMRect;
  private query = "";
  private all: readonly SlashCommand[] = [];
  private categories: readonly CommandCategory[] = [];
  private found: readonly SlashCommand[] = [];
  private activeCategory = 0;
  /**
   * Set by the first arrow key. From then on a late change to the notes no longer rebuilds the
   * list.
   */
  private isMoved = false;
  /** Nothing while the user is still choosing a category. */
  private activeCommand: number | undefined;
  private stopListening?: () => void;

  constructor(private readonly options: CaretMenuOptions) {}

  /**
   * Called with every state of the lookup; `undefined` closes the menu and ends the listening that
   * `open` began.
   */
  show(lookup: Lookup | undefined): void {
    if (!lookup) {
      this.anchor = undefined;
      this.stopListening?.();
      hideAtCaret();
      return;
    }
    const query = lookup.query.trim().toLowerCase();
    // This test comes before the comparison of queries, so a menu that was closed opens again even
    // with the query it had before. While it is open, an unchanged query returns early and leaves
    // the highlight where the user put it.
    if (!this.anchor) this.open();
    else if (query === this.query) return;
    this.anchor = lookup.anchor;
    this.query = query;
    this.find();
    this.draw();
  }

  /**
   * An empty query counts as a result because the categories are on offer then.
   */
  hasResults(): boolean {
    return this.query === "" || this.found.length > 0;
  }

  /**
   * Answers whether the key was used here. Without a query, Enter first steps from the category to
   * its command 0, and a second Enter chooses that command; ArrowLeft steps back.
   */
  onKeyDown({ key }: KeyboardEvent): boolean {
    const { activeCommand, shown } = this;
    const isChoosing = key === "Enter" || key === "Tab";
    this.isMoved ||= key.startsWith("Arrow");
    if (activeCommand === undefined && !this.query) {
      const next = moveActiveIndex(key, this.activeCategory, this.categories.length);
      if (next !== undefined) this.activeCategory = next;
      else if (isChoosing || key === "ArrowRight") this.activeCommand = 0;
      else return false;
    } else {
      const next = moveActiveIndex(key, activeCommand ?? -1, shown.length);
      if (next !== undefined) this.activeCommand = next;
      else if (key === "ArrowLeft" && !this.query) this.activeCommand = undefined;
      else if (!isChoosing || !shown[activeCommand ?? 0]) return false;
      else this.choose(shown[activeCommand ?? 0]!);
    }
    // If choosing a command has closed the menu through `show`, the anchor is gone and this draws
    // nothing.
    this.draw();
    return true;
  }

  private get shown(): readonly SlashCommand[] {
    return this.query ? this.found : (this.categories[this.activeCategory]?.commands ?? []);
  }

  private open(): void {
    const { focus, notes } = this.options.outline;
    const { focusedZibId } = focus;
    let isDue = false;
    // What was done to the line right before, such as giving it its first tag, is still on its way into the notes.
    this.stopListening = notes.onChange(({ zibId, look }) => {
      if (!look || zibId !== focusedZibId || isDue) return;
      isDue = true;
      // Several changes within one frame lead to a single rebuild.
      requestAnimationFrame(() => {
        isDue = false;
        // Nothing moves under the finger of somebody who is choosing.
        if (!this.anchor || this.isMoved) return;
        // The order matters: `find` filters what `list` has just stored, and `draw` reads both.
        this.list();
        this.find();
        this.draw();
      });
    });
    this.activeCategory = 0;
    this.list();
  }

  private list(): void {
    const controller = new SlashCommandController(new CommandLookup(this.options.outline));
    this.all = controller.getCommands();
    this.categories = categoriesOf(controller.getCommands({ hideFrequentActions: true }));
  }

  /**
   * Typed text highlights the first match, so Enter can take it at once. An empty query goes back
   * to choosing a category.
   */
  private find(): void {
    this.found = this.query ? getCommandsThatMatchFilter(this.all, this.query) : [];
    this.activeCommand = this.query ? 0 : undefined;
  }

  /** The command acts on the text without what was typed to find it. The next key may come right behind this one. */
  private choose(command: SlashCommand): void {
    void recordUsage("SlashCommandOptionSelectedInEditor");
    this.options.lookup.removeQuery();
    this.options.outline.texts.endTyping();
    void command.action();
  }

  private draw(): void {
    if (!this.anchor) return;
    const { activeCategory, activeCommand, anchor, categories, options, shown } = this;
    const commands = {
      commands: shown,
      activeIndex: activeCommand,
      onActivate: (index: number) => {
        this.activeCommand = index;
        this.draw();
      },
      onChoose: (command: SlashCommand) => this.choose(command),
    };
    // Clearing the command puts the arrow keys back on the categories.
    const onActivateCategory = (index: number) => {
      this.activeCategory = index;
      this.activeCommand = undefined;
      this.draw();
    };
    const content = this.query
      ? createElement(CommandList, commands)
      : createElement(CommandCategories, { categories, activeCategory, onActivateCategory, ...commands });
    // Without matches only the popup goes. The anchor stays, so a shorter query that matches again
    // brings it back.
    if (this.query && shown.length === 0) hideAtCaret();
    else showAtCaret(content, { anchor, onClose: () => options.lookup.cancel(), label: translate("Commands") });
  }
}
