/*
 * Renders the row of actions for selected words without knowing what kind of document they are in.
 * Highlighting, cloze and copying are left to the caller's callbacks. Making flashcards is the one
 * action carried out here, from the given source and text, and it is offered only while the
 * flashcard service accepts the source.
 */
import type { ReactElement } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { HighlightColorName } from "#client/records/highlight_colors.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CopyReferenceIcon, EditBoxIcon, FlashcardsPlusIcon } from "#client/ui/icons/icons.ts";
import { flashcardWriting } from "../needs.ts";
import { BarDivider } from "./bar_over_page.tsx";
import { HighlightColours } from "./highlight_colours.tsx";

interface SelectionActionsProps {
  /**
   * `onDone` is not called after this, `onCloze` or `onCopy`: their handlers see to the selection
   * themselves.
   */
  onHighlight(colour: HighlightColorName): void;
  onCloze(): void;
  onCopy(): void;
  source: ZibObject;
  /** For a model that makes flashcards of them. */
  text: string;
  /** The selection has done its work. */
  onDone(): void;
}

/** What can be done with selected words, in a PDF or an article. */
export function SelectionActions(props: SelectionActionsProps): ReactElement {
  const { onHighlight, onCloze, onCopy, source, text, onDone } = props;
  // Reactive, so the button can come and go while the bar is open.
  const writesCards = useReactive(() => flashcardWriting().isOffered(source), [source], "writesCards");
  const title = translate("Selected text");
  return (
    <>
      <HighlightColours onChoose={onHighlight} />
      <BarDivider />
      <Button kind="quiet" startEnhancer={EditBoxIcon} onClick={onCloze}>
        {translate("Cloze")}
      </Button>
      {writesCards && (
        <IconButton
          icon={FlashcardsPlusIcon}
          label={translate("Make flashcards")}
          onClick={() => {
            // Counted only when the source is an audio recording; for other sources the cards are
            // made without this count.
            if (source.hasPowerup(BuiltInPowerupCode.AudioRecording)) void recordUsage("AudioViewerOpenedAICards");
            // Not awaited. `text` is a string held by this render, so `onDone` can clear the
            // selection while the cards are still being written.
            void flashcardWriting().write(source, title, [{ title, text }]);
            onDone();
          }}
        />
      )}
      <IconButton icon={CopyReferenceIcon} label={translate("Copy")} onClick={onCopy} />
    </>
  );
}
