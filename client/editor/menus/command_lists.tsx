import { type ReactElement, useRef } from "react";
import { translate } from "#client/runtime/translate.ts";
import { ChevronRightIcon } from "#client/ui/icons/icons.ts";
import { RowContent, rowLook } from "#client/ui/popups/menu_row.tsx";
import { SuggestionList } from "#client/ui/popups/suggestion_list.tsx";
import { categoryIcons, iconOfCommand } from "../commands/command_icons.ts";
import type { SlashCommand } from "../commands/slash_command.ts";
import { keyHintOf } from "../keys/key_bindings.ts";
import type { CommandCategory } from "./command_categories.ts";
import { HoverSafeArea } from "./hover_safe_area.ts";

export interface CommandListProps {
  commands: readonly SlashCommand[];
  activeIndex: number | undefined;
  /** Puts a heading above those that belong together. */
  groupBy?: "category" | "subCategory";
  /** In front of the page, where nobody types a slash. */
  isInPalette?: boolean;
  onActivate(index: number): void;
  onChoose(command: SlashCommand): void;
}

export function CommandList({
  commands,
  activeIndex = -1,
  groupBy,
  isInPalette,
  onActivate,
  onChoose,
}: CommandListProps): ReactElement {
  return (
    <div className={`max-h-[360px] overflow-y-auto ${isInPalette ? "text-ui" : "w-[320px]"}`}>
      <SuggestionList
        aria-label={translate("Commands")}
        suggestions={commands.map((command) => ({
          id: command.id,
          label: command.name,
          artwork: iconOfCommand(command),
          // Whoever uses a command often learns here how to call it faster.
          shortcut:
            (command.keycode && keyHintOf(command.keycode)) ?? (isInPalette ? undefined : `/${command.quickCode}`),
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

interface CommandCategoriesProps extends CommandListProps {
  categories: readonly CommandCategory[];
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
  const wayToPanel = useRef<HoverSafeArea>(undefined);
  return (
    <div className="flex">
      <div role="tablist" className="w-[256px] border-r p-1.5">
        {categories.map(({ name, beginsGroup }, index) => (
          <div key={name} className={beginsGroup ? "mt-1.5 border-t pt-1.5" : ""}>
            {/* biome-ignore lint/a11y/useFocusableInteractive: the text keeps the focus, and its keys move through the list */}
            <div
              role="tab"
              aria-selected={index === activeCategory}
              onPointerMove={({ clientX: x, clientY: y }) => {
                if (index === activeCategory || wayToPanel.current?.holds({ x, y })) return;
                onActivateCategory(index);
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
      <div ref={panel}>
        <CommandList groupBy="subCategory" {...commands} />
      </div>
    </div>
  );
}
