/*
 * Draws commands as a list of suggestions, either alone or beside a column of categories. Neither
 * component keeps a choice: the active row and category come in as indexes, and pointer moves and
 * clicks go back out through callbacks. The one thing remembered here is the pointer's way from a
 * category to the panel, so that crossing other rows on that way does not switch the panel.
 */
import { type ReactElement, useRef } from "react";
import { translate } from "#client/runtime/translate.ts";
import { ChevronRightIcon } from "#client/ui/icons/icons.ts";
import { RowContent, rowLook } from "#client/ui/popups/menu_row.tsx";
import { SuggestionList } from "#client/ui/popups/suggestion_list.tsx";
import { categoryIcons, iconOfCommand } from "../commands/command_icons.ts";
import type { SlashCommand } from "../commands/slash_command.ts";
import { keyHintOf } from "../keys/key_bindings.ts";
import { getTypedSigns } from "../line/input/typed_signs.ts";
import type { CommandCategory } from "./command_categories.ts";
import { HoverSafeArea } from "./hover_safe_area.ts";

export interface CommandListProps {
  /**
   * Drawn in the order given. With groupBy the caller has to put commands of one group next to
   * each other first, as groupedBy does.
   */
  commands: readonly SlashCommand[];
  /**
   * Counts within commands. When undefined it becomes -1, the index of no command.
   */
  activeIndex: number | undefined;
  /** Puts a heading above those that belong together. */
  groupBy?: "category" | "subCategory";
  /** As high as what stands beside it, in place of a height of its own. */
  fillsPlace?: boolean;
  /** In front of the page, where nobody types a slash. */
  isInPalette?: boolean;
  onActivate(index: number): void;
  onChoose(command: SlashCommand): void;
}

export function CommandList({
  commands,
  activeIndex = -1,
  groupBy,
  fillsPlace,
  isInPalette,
  onActivate,
  onChoose,
}: CommandListProps): ReactElement {
  // The hint of a row is the first of typed signs, key and quick code that exists. A command with
  // only the quick code "h1" shows "/h1" in the slash menu and nothing in the palette, where both
  // signs and codes are left out.
  const typedSigns = isInPalette ? [] : getTypedSigns();
  return (
    <div
      className={`overflow-y-auto ${isInPalette ? "max-h-full text-ui" : `w-[320px] ${fillsPlace ? "absolute inset-0" : "max-h-[360px]"}`}`}
    >
      <SuggestionList
        aria-label={translate("Commands")}
        suggestions={commands.map((command) => ({
          id: command.id,
          label: (
            <span data-test="command-name" title={command.tooltip} className="whitespace-normal">
              {command.name}
            </span>
          ),
          artwork: iconOfCommand(command),
          // Whoever uses a command often learns here how to call it faster.
          shortcut:
            typedSigns.find(({ commandId }) => commandId === command.id)?.signs ??
            (command.keycode && keyHintOf(command.keycode)) ??
            (isInPalette ? undefined : codeOf(command)),
          description: command.description && <span className="whitespace-normal">{command.description}</span>,
          isSelected: command.checked || undefined,
          group: groupBy && command[groupBy] && translate(command[groupBy]),
        }))}
        activeIndex={activeIndex}
        onActivate={onActivate}
        onChoose={(index) => onChoose(commands[index])}
      />
    </div>
  );
}

function codeOf({ quickCode }: SlashCommand): string | undefined {
  // An empty code counts as none; otherwise a lone slash would stand in the row.
  return quickCode ? `/${quickCode}` : undefined;
}

interface CommandCategoriesProps extends CommandListProps {
  categories: readonly CommandCategory[];
  /**
   * Only marks the tab. The commands beside it come separately, so the owner must change both
   * together.
   */
  activeCategory: number;
  onActivateCategory(index: number): void;
}

/** The categories, and beside them the commands of one. */
export function CommandCategories({
  categories,
  activeCategory,
  onActivateCategory,
  ...commands
}: CommandCategoriesProps): ReactElement {
  const panel = useRef<HTMLDivElement>(null);
  // A ref and not state, since it changes with each move of the pointer and nothing drawn depends
  // on it.
  const wayToPanel = useRef<HoverSafeArea>(undefined);
  return (
    <div className="flex min-h-0">
      <div role="tablist" className="w-[256px] overflow-y-auto border-r p-1.5">
        {categories.map(({ name, beginsGroup }, index) => (
          <div key={name} className={beginsGroup ? "mt-1.5 border-t pt-1.5" : ""}>
            {/* biome-ignore lint/a11y/useFocusableInteractive: the text keeps the focus, and its keys move through the list */}
            <div
              role="tab"
              aria-selected={index === activeCategory}
              onPointerMove={({ clientX: x, clientY: y }) => {
                // With the first category active, a pointer that crosses the second on its way to
                // the panel is ignored. Returning here also leaves the area as it was, so it still
                // starts at the last point in the active row. The panel clears it on arrival, and
                // the next row entered on the way back is taken at once.
                if (index !== activeCategory && wayToPanel.current?.holds({ x, y })) return;
                if (index !== activeCategory) onActivateCategory(index);
                // The way begins where the pointer leaves the row.
                wayToPanel.current = new HoverSafeArea({ x, y }, panel.current!.getBoundingClientRect());
              }}
              className={`cursor-default aria-selected:zq-clr-background-accent aria-selected:zq-clr-content-accent ${rowLook}`}
            >
              <RowContent label={translate(name)} artwork={categoryIcons[name]} hasPictureColumn />
              <ChevronRightIcon size={14} className="zq-clr-content-tertiary" />
            </div>
          </div>
        ))}
      </div>
      <div
        ref={panel}
        className="relative min-h-[360px] w-[320px]"
        onPointerMove={() => (wayToPanel.current = undefined)}
      >
        <CommandList groupBy="subCategory" fillsPlace {...commands} />
      </div>
    </div>
  );
}
