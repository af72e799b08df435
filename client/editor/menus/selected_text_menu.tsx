/*
 * Draws the bar of formats over the selected words of a line and runs its commands on them. The
 * marks live in the line editor and not in React state, so each drawing reads them from the
 * selection, and whatever changes them has to ask for a redraw. Commands that set a mark leave the
 * bar open, others close it first. A second part holds the rows of colours, shown on demand.
 */
import { type ReactElement, useState } from "react";
import { createRoot, type Root } from "react-dom/client";
import { HighlightChoiceOrder, HighlightColorNumbers } from "#client/records/highlight_colors.ts";
import { RichTextMark } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useForceUpdate } from "#client/ui/hooks/use_force_update.ts";
import { ColourAdaptiveIcon, SparklesOneIcon } from "#client/ui/icons/icons.ts";
import { Popup } from "#client/ui/popups/popup.tsx";
import { iconOfCommand } from "../commands/command_icons.ts";
import { CommandLookup } from "../commands/command_lookup.ts";
import { SlashCommandController } from "../commands/slash_command_controller.ts";
import { keyHintOf } from "../keys/key_bindings.ts";
import { mayAskAi } from "../line/ai_consent.ts";
import { marksOnTextItem } from "../line/items/items.ts";
import type { LineEditor } from "../line/line_editor.ts";
import { selectionTalks } from "../line/needs.ts";
import type { HierarchyEditorTreeController } from "../outline/controller.ts";

/**
 * Made at the first use and shared by all lines, so a bar that opens takes the place of the one
 * before, and each function returned by `showSelectedTextMenu` empties whatever the root shows.
 */
let root: Root | undefined;

/** Answers a function that takes it away. */
export function showSelectedTextMenu(line: LineEditor, outline: HierarchyEditorTreeController): () => void {
  root ??= createRoot(document.createElement("div"));
  // Rendering null keeps the root usable for the next bar. After `unmount` it could not render
  // again.
  const hide = () => root!.render(null);
  root.render(<SelectedTextMenu line={line} outline={outline} onClose={hide} />);
  return hide;
}

/** The commands of the bar. Those with a mark show whether the words have it, and leave the bar open. */
const marksByCommand: Readonly<Record<string, RichTextMark | undefined>> = {
  bold: RichTextMark.BOLD,
  italic: RichTextMark.ITALIC,
  underline: RichTextMark.UNDERLINE,
  strikethrough: RichTextMark.STRIKETHROUGH,
  inlineCode: RichTextMark.INLINE_CODE,
  cloze: RichTextMark.CLOZE,
  link: undefined,
  selectionToReference: undefined,
};

function SelectedTextMenu(props: {
  line: LineEditor;
  outline: HierarchyEditorTreeController;
  onClose(): void;
}): ReactElement {
  const { line, outline, onClose } = props;
  const { contextZibId } = line.inputs;
  // The initializer runs once for a mounted bar, so redraws don't gather the commands anew.
  const [offered] = useState(() => new SlashCommandController(new CommandLookup(outline)).getCommands());
  const [hasColors, setHasColors] = useState(false);
  const redraw = useForceUpdate();
  // The keys of `marksByCommand` set the order of the buttons, whatever order the controller
  // answers in. An id that isn't offered yields an empty array, which `flatMap` drops, so its
  // button is left out.
  const commands = Object.keys(marksByCommand).flatMap((id) => offered.find((command) => command.id === id) ?? []);
  // The value that all selected items have for the mark, or else `undefined`. If one of two words
  // is bold, the values differ and the button isn't active. With nothing selected, `first` is
  // already `undefined`.
  const sharedValue = (mark: RichTextMark) => {
    const [first, ...others] = line.commands.selectedItems.map((item) => marksOnTextItem(item)[mark]);
    return others.every((value) => value === first) ? first : undefined;
  };

  return (
    <Popup
      anchor={{ getBoundingClientRect: () => selectedBox(line) }}
      placement="top"
      gap={6}
      dontTakeFocus
      onClose={onClose}
      aria-label={translate("Format")}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the words stay selected while its buttons are pressed */}
      <div className="p-1" onMouseDown={(event) => event.preventDefault()}>
        {hasColors &&
          [RichTextMark.HIGHLIGHT, RichTextMark.TEXT_COLOR].map((mark) => (
            <ColorRow
              key={mark}
              isHighlight={mark === RichTextMark.HIGHLIGHT}
              chosen={Number(sharedValue(mark))}
              onChoose={(color) => {
                line.commands.toggleMark(mark, color);
                // The pressed colour is worked out while drawing, and `toggleMark` alone wouldn't
                // make React draw.
                redraw();
              }}
            />
          ))}
        <div className="flex">
          {commands.map((command) => {
            const mark = marksByCommand[command.id];
            return (
              <IconButton
                key={command.id}
                icon={iconOfCommand(command)!}
                label={command.name}
                shortcut={command.keycode && keyHintOf(command.keycode)}
                isActive={mark && Boolean(sharedValue(mark))}
                tooltipPlacement="top"
                onClick={async () => {
                  // Commands such as `link` have no mark to show. The bar is gone before their
                  // action begins, and stays away however long that takes.
                  if (!mark) onClose();
                  await command.action();
                  // Comes after the action has finished, as an earlier drawing would still show
                  // the old marks.
                  redraw();
                }}
              />
            );
          })}
          <IconButton
            icon={ColourAdaptiveIcon}
            label={translate("Colors")}
            isActive={hasColors}
            tooltipPlacement="top"
            onClick={() => setHasColors(!hasColors)}
          />
          {mayAskAi(selectionTalks(), contextZibId) && (
            <IconButton
              icon={SparklesOneIcon}
              label={translate("Ask AI")}
              tooltipPlacement="top"
              onClick={() => {
                // Read at the click and not while drawing, so it is the selection of that moment.
                // If there is none, nothing is asked.
                const selected = line.commands.readSelection();
                if (selected) selectionTalks().askAboutSelection(selected);
              }}
            />
          )}
        </div>
      </div>
    </Popup>
  );
}

/** The chosen colour, chosen again, is taken away. */
export function ColorRow(props: { isHighlight: boolean; chosen: number; onChoose(color: number): void }): ReactElement {
  // `SelectedTextMenu` passes `Number(undefined)`, which is NaN, when the words share no colour.
  // NaN equals no colour, so no button is pressed then. One markup serves both rows: `isHighlight`
  // picks the label, the class and the name of the data attribute that carries the colour.
  const { isHighlight, chosen, onChoose } = props;
  return (
    <div className="flex justify-between px-1 py-1">
      {HighlightChoiceOrder.map((color) => {
        const name = translate(HighlightColorNumbers[color]);
        return (
          <button
            key={color}
            type="button"
            aria-label={isHighlight ? translate("{{name}} Highlight", { name }) : translate("{{name}} Text", { name })}
            aria-pressed={color === chosen}
            {...{ [isHighlight ? "data-highlight" : "data-color"]: color }}
            className={`size-[26px] cursor-pointer rounded-sm border font-semibold aria-pressed:outline-2 aria-pressed:outline-[var(--content-accent)] ${isHighlight ? "mark-highlight" : "mark-text-color"}`}
            onClick={() => onChoose(color)}
          >
            A
          </button>
        );
      })}
    </div>
  );
}

/**
 * Called by the popup through its anchor, so the box is measured from the current selection each
 * time and not stored.
 */
function selectedBox(line: LineEditor): DOMRect {
  const selection = getSelection();
  // `getRangeAt(0)` throws when there is no range, so the box of the whole line stands in.
  return (selection?.rangeCount ? selection.getRangeAt(0) : line.element).getBoundingClientRect();
}
