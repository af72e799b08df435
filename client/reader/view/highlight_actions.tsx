/*
 * Offers the actions on one highlight: colour, notes, deletion, and either text recognition for a
 * marked area or a concept for marked words. Whoever shows the actions passes in how to close them
 * and how to remove the highlight. As long as they are shown, the highlight is also made known to
 * the tutor.
 */
import { type ReactElement, useEffect, useState } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CommentIcon, ConceptIcon, ScanFileIcon, TrashIcon } from "#client/ui/icons/icons.ts";
import { showHighlightToTutor } from "../highlights/highlight_for_tutor.ts";
import {
  confirmDeletion,
  countNotes,
  ocrImageHighlight,
  openHighlightNotes,
  turnIntoConcept,
} from "../highlights/highlight_popup_actions.ts";
import { chooseHighlightColor } from "../highlights/highlight_zibs.ts";
import { readPdfHighlight } from "../highlights/pdf_highlight.ts";
import { BarDivider } from "./bar_over_page.tsx";
import { HighlightColours } from "./highlight_colours.tsx";

interface HighlightActionsProps {
  source: ZibObject;
  highlight: ZibObject;
  /** Of a marked area. */
  imageUrl?: string;
  close(): void;
  remove(): Promise<void>;
}

/** What can be done with a highlight, in a PDF or an article. */
export function HighlightActions(props: HighlightActionsProps): ReactElement {
  const { source, highlight, imageUrl, close, remove } = props;
  const [isReading, setReading] = useState(false);
  const [notes, setNotes] = useState(0);
  // Until the count arrives, the label offers to add a note.
  useEffect(() => void countNotes(highlight).then(setNotes), [highlight]);
  useEffect(() => {
    // A highlight without PDF data, such as one in an article, gives its own text.
    const content = readPdfHighlight(highlight)?.content ?? { text: highlight.getKeyAsString() };
    // What is returned becomes the effect's cleanup, run when the highlight changes or the actions
    // go.
    return showHighlightToTutor(source, highlight._id, content);
  }, [source, highlight]);
  // The fallback uses || and not ??, so that an empty colour name counts as Yellow too.
  const colour = useReactive(
    () => highlight.reactOnUpdates()?.getHighlightColor() || "Yellow",
    [highlight],
    "HighlightActions",
  );
  return (
    <>
      <HighlightColours chosen={colour} onChoose={(name) => void chooseHighlightColor(highlight, name)} />
      <BarDivider />
      <IconButton
        icon={CommentIcon}
        label={notes > 0 ? translate("Open notes") : translate("Add a note")}
        onClick={() => {
          close();
          void openHighlightNotes(source, highlight, true);
        }}
      />
      {imageUrl ? (
        <IconButton
          icon={ScanFileIcon}
          label={translate("Copy the text of the image")}
          disabled={isReading}
          onClick={async () => {
            // Disables the button, so that a second click can't start the same reading again
            // meanwhile.
            setReading(true);
            await ocrImageHighlight(imageUrl, highlight.owner);
            setReading(false);
          }}
        />
      ) : (
        <IconButton
          icon={ConceptIcon}
          label={translate("Turn into a concept")}
          onClick={() => {
            close();
            void turnIntoConcept(source, highlight);
          }}
        />
      )}
      <IconButton
        icon={TrashIcon}
        label={translate("Delete highlight")}
        onClick={async () => {
          // Asked while the actions are still open: a refusal leaves everything as it was. After a
          // yes they close before the highlight they belong to is removed.
          if (!(await confirmDeletion(highlight))) return;
          close();
          await remove();
        }}
      />
    </>
  );
}
