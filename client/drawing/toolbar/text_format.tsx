/*
 * Renders the buttons for marks, colours and alignment of text on the canvas. Marks are read and
 * written by the same test: an open text editor is used through its commands, otherwise
 * textActions works on the selected items. The component itself remembers just whether the colour
 * rows are open, so a toggle has to ask for a redraw to read the marks again.
 */
import { type ReactElement, useState } from "react";
import { marksOnTextItem } from "#client/editor/line/items/items.ts";
import { ColorRow } from "#client/editor/menus/selected_text_menu.tsx";
import { type RichTextElement, RichTextMark } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useForceUpdate } from "#client/ui/hooks/use_force_update.ts";
import {
  BoldIcon,
  ColourAdaptiveIcon,
  ItalicsIcon,
  StrikethroughSolidIcon,
  UnderlineIcon,
} from "#client/ui/icons/icons.ts";
import { makeIcon } from "#client/ui/icons/make_icon.tsx";
import type { DrawingCanvasController } from "../canvas/controller.ts";
import { type TextAlign, textOf } from "../tools/text_actions.ts";

const alignIcons: Record<TextAlign, ReturnType<typeof makeIcon>> = {
  left: makeIcon("drawing/align-left", '<path d="M4 6h16M4 12h10M4 18h13"/>'),
  center: makeIcon("drawing/align-center", '<path d="M4 6h16M7 12h10M6 18h12"/>'),
  right: makeIcon("drawing/align-right", '<path d="M4 6h16M10 12h10M7 18h13"/>'),
};
/**
 * One button steps through the alignments: left, center, right, then left again.
 */
const nextAlign: Record<TextAlign, TextAlign> = { left: "center", center: "right", right: "left" };

/** How words look: those that are selected while somebody writes, else all of the selected items. */
export function TextFormat({ controller }: { controller: DrawingCanvasController }): ReactElement {
  const { textEditing, textActions } = controller;
  const [hasColors, setHasColors] = useState(false);
  const redraw = useForceUpdate();
  // Gives the value of a mark that all the words share, or undefined as soon as two differ: with
  // one bold word of two, the Bold button is not active. No words at all also give undefined,
  // since values[0] of an empty list is undefined. The colour rows pass the result through Number,
  // where undefined becomes NaN and so equals no colour.
  const sharedValue = (mark: RichTextMark): unknown => {
    // The fallback is taken only on null or undefined, so an empty selection in an open editor
    // does not widen to all the items.
    const words = textEditing.editor?.commands.selectedItems ?? textActions.items.flatMap((item) => textOf(item));
    // Plain strings carry no marks. They count as undefined, so a marked word next to a plain one
    // has no shared value.
    const values = words.map((word) =>
      typeof word === "string" ? undefined : marksOnTextItem(word as RichTextElement)[mark],
    );
    return values.every((value) => value === values[0]) ? values[0] : undefined;
  };
  // The four mark buttons pass no value; the colour rows pass the number of the colour.
  const toggle = (mark: RichTextMark, value?: number) => {
    if (textEditing.editor) textEditing.editor.commands.toggleMark(mark, value as never);
    else textActions.toggleMark(mark, value);
    // The marks are not React state of this component, so nothing else in this function would make
    // the buttons show the new ones.
    redraw();
  };
  const marks = [
    { mark: RichTextMark.BOLD, label: translate("Bold"), icon: BoldIcon, shortcut: "Mod+B" },
    { mark: RichTextMark.ITALIC, label: translate("Italic"), icon: ItalicsIcon, shortcut: "Mod+I" },
    { mark: RichTextMark.UNDERLINE, label: translate("Underline"), icon: UnderlineIcon, shortcut: "Mod+U" },
    { mark: RichTextMark.STRIKETHROUGH, label: translate("Strikethrough"), icon: StrikethroughSolidIcon },
  ];
  // Read at each render. When it is falsy, the align button is left out.
  const align = textActions.align;
  return (
    <>
      {marks.map(({ mark, ...button }) => (
        <IconButton
          key={mark}
          {...button}
          isActive={Boolean(sharedValue(mark))}
          tooltipPlacement="top"
          onClick={() => toggle(mark)}
        />
      ))}
      <span className="mx-1 h-5 border-l" />
      <IconButton
        icon={ColourAdaptiveIcon}
        label={translate("Colors")}
        isActive={hasColors}
        tooltipPlacement="top"
        onClick={() => setHasColors(!hasColors)}
      />
      {align && (
        <IconButton
          icon={alignIcons[align]}
          label={translate("Align")}
          tooltipPlacement="top"
          onClick={() => textActions.setAlign(nextAlign[align])}
        />
      )}
      {hasColors && (
        <div className="absolute top-full left-0 mt-1 w-60 animate-appear rounded-md p-1 shadow-50 zq-clr-background-elevated">
          {[RichTextMark.HIGHLIGHT, RichTextMark.TEXT_COLOR].map((mark) => (
            <ColorRow
              key={mark}
              isHighlight={mark === RichTextMark.HIGHLIGHT}
              chosen={Number(sharedValue(mark))}
              onChoose={(color) => toggle(mark, color)}
            />
          ))}
        </div>
      )}
    </>
  );
}
