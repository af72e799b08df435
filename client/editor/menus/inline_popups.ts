import { InlineLookup, type Lookup, type LookupPopup } from "../line/input/inline_lookup.ts";
import { readTriggers } from "../line/input/lookup_triggers.ts";
import type { LineEditor } from "../line/line_editor.ts";
import type { LineEditorPlugin } from "../line/line_inputs.ts";
import type { HierarchyEditorTreeController } from "../outline/controller.ts";
import type { TextOwner } from "../outline/needs.ts";

/** Opens the popup that belongs to the typed characters, such as "/" for commands. */
export function inlinePopups(outline: HierarchyEditorTreeController): (line: LineEditor) => LineEditorPlugin {
  return (line) => {
    const popup = new CaretPopup(({ menuFor }, trigger, lookup) => menuFor(trigger, { outline, lookup }));
    const endTyping = () => {
      // Undo is to come back to where the caret is now, behind the signs.
      const offsets = line.core.selectionOffsets();
      if (offsets) outline.focus.caretMoved(offsets.anchor, offsets.focus);
      outline.texts.endTyping();
    };
    const lookup = new InlineLookup(line, popup, readTriggers, endTyping);
    popup.lookup = lookup;
    return lookup;
  };
}

/** For a text without a line. */
export function referencePopups(owner: TextOwner): (line: LineEditor) => InlineLookup {
  return (line) => {
    const popup = new CaretPopup(({ textMenuFor }, trigger, lookup) =>
      textMenuFor(trigger, { outline: owner, lookup }),
    );
    popup.lookup = new InlineLookup(line, popup, () => ({ ...readTriggers(), blockSlashCommands: true }));
    return popup.lookup;
  };
}

type CaretMenus = typeof import("./caret_menus.ts");
let menus: CaretMenus | undefined;

/** The page begins without the menus. They come as soon as it has time, or with the first one that is needed. */
export async function loadCaretMenus(): Promise<CaretMenus> {
  menus ??= await import("./caret_menus.ts");
  return menus;
}

/** Stands for the menu that belongs to the trigger. */
class CaretPopup implements LookupPopup {
  lookup!: InlineLookup;
  private shown?: Lookup;
  private menu?: LookupPopup;
  /** Pressed while the menu was on its way. */
  private early: KeyboardEvent[] = [];

  constructor(
    private readonly menuFor: (menus: CaretMenus, trigger: string, lookup: InlineLookup) => LookupPopup | undefined,
  ) {}

  show(lookup: Lookup | undefined): void {
    const isOpening = !this.shown;
    this.shown = lookup;
    if (!lookup) {
      this.menu?.show(undefined);
      this.menu = undefined;
    } else if (!isOpening) this.menu?.show(lookup);
    else if (menus) this.open(menus);
    else void loadCaretMenus().then((loaded) => this.open(loaded));
  }

  hasResults(): boolean | undefined {
    return this.menu?.hasResults();
  }

  onKeyDown(event: KeyboardEvent): boolean {
    // The browser announces a typed character late, perhaps after the Enter that follows it.
    this.lookup.onSelectionChange();
    if (this.menu) return this.menu.onKeyDown(event);
    const isForMenu = ["Enter", "Tab", "ArrowDown", "ArrowUp"].includes(event.key);
    if (isForMenu) this.early.push(event);
    return isForMenu;
  }

  chooseNamed(name: string, closing: string): void {
    this.menu?.chooseNamed?.(name, closing);
  }

  private open(loaded: CaretMenus): void {
    const early = this.early.splice(0);
    if (!this.shown) return;
    this.menu = this.menuFor(loaded, this.shown.trigger, this.lookup);
    if (this.menu) this.menu.show(this.shown);
    // Nothing answers to these characters.
    else this.lookup.cancel();
    for (const event of early) this.menu?.onKeyDown(event);
  }
}
