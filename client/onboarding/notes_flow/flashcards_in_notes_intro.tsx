/*
 * Offers one editor line for a question, a delimiter and an answer, and hands both sides to
 * onPractice. The text is held in component state and split by lineTextOf on each render; from
 * that split follow whether it is a card, whether the practice button shows and what Enter does.
 * The button beside the line puts in the delimiter for those who don't type it.
 */
import { type ReactElement, useMemo, useRef, useState } from "react";
import { typingShortcuts } from "#client/editor/line/input/typing_shortcuts.ts";
import { richTextToLinearEditorText } from "#client/editor/line/items/conversion.ts";
import { replaceStretch } from "#client/editor/line/items/transforms.ts";
import type { LineEditor } from "#client/editor/line/line_editor.ts";
import { lineTextOf } from "#client/editor/line/line_text.ts";
import { RichTextEditor3 } from "#client/editor/line/rich_text_editor3.tsx";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { type RichText, RichTextElementKind } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { SidebarFlashcardIcon } from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";

interface FlashcardsInNotesIntroProps {
  /**
   * Both sides come trimmed, and neither is empty. Until a returned promise settles, the button
   * shows as busy and Enter does nothing.
   */
  onPractice(card: { question: RichText; answer: RichText }): unknown;
}

/** A line to try it on, as in a document. It is no note: nothing is kept of it. */
export function FlashcardsInNotesIntro({ onPractice }: FlashcardsInNotesIntroProps): ReactElement {
  const [text, setText] = useState<RichText>([]);
  const [isBusy, setBusy] = useState(false);
  const editor = useRef<LineEditor>(null);
  // Made once, so the editor gets the same array of plugins on each render.
  const plugins = useMemo(() => [typingShortcuts()], []);
  const { key, value } = lineTextOf(text);
  // Each side needs more than blank space. A missing answer counts as an empty one, so "Capital"
  // and "Capital >> " are both no card yet.
  const isCard = [key, value ?? []].every((side) => !RichTextStore.empty(RichTextStore.trim(side)));
  // Call it only while `isCard` holds, or `value!` may be undefined. Enter checks that first, and
  // the button isn't rendered without it.
  const practice = async () => {
    setBusy(true);
    try {
      // The `finally` ends the busy state after a failure too, so the same line can be tried
      // again.
      await onPractice({ question: RichTextStore.trim(key), answer: RichTextStore.trim(value!) });
    } finally {
      setBusy(false);
    }
  };
  // The Answer button is off while the question is blank and as soon as the line has a delimiter,
  // so it can't put in a second one.
  return (
    <section>
      <h2 className="font-semibold text-lg">{translate("In Kessaro, you make flashcards directly in your notes.")}</h2>
      <p className="mt-1 text-base zq-clr-content-secondary">
        {translate("Write a question, then >> and its answer.")}
      </p>
      <div className="mt-4 flex items-center gap-3 rounded-md border py-1.5 pr-1.5 pl-4 zq-clr-border zq-clr-background-elevated">
        <span aria-hidden className="size-1.5 shrink-0 rounded-full bg-current zq-clr-content-tertiary" />
        <RichTextEditor3
          editorRef={editor}
          className="min-w-0 flex-1 text-md"
          text={text}
          setText={setText}
          placeholder={translate("The capital of Australia >> Canberra")}
          plugins={plugins}
          // One line is one card here.
          onPressedEnter={() => isCard && !isBusy && void practice()}
        />
        <FlashcardToolbarButton
          icon={SidebarFlashcardIcon}
          title={translate("Answer")}
          disabled={value !== undefined || RichTextStore.empty(RichTextStore.trim(key))}
          onClick={() => editor.current && beginAnswer(editor.current)}
        />
      </div>
      {isCard && (
        <Button
          kind="primary"
          size="large"
          className="mt-4 motion-safe:animate-[pulse_1.6s_ease-in-out_3]"
          isLoading={isBusy}
          onClick={() => void practice()}
        >
          {translate("Go practice this flashcard")}
        </Button>
      )}
    </section>
  );
}

/** The same as typing >> at the end of the line. */
function beginAnswer(line: LineEditor): void {
  const { core } = line;
  // Start and end are both the end of the line, so nothing is replaced and the delimiter is only
  // added.
  replaceStretch(
    core,
    core.length,
    core.length,
    richTextToLinearEditorText([{ i: RichTextElementKind.CARD_DELIMITER }]),
  );
  // The length is read anew: it has grown by the delimiter, and the caret has to stand behind it,
  // where the answer begins.
  line.focus({ anchor: core.length, focus: core.length });
}

interface FlashcardToolbarButtonProps {
  icon: Icon;
  title: string;
  disabled?: boolean;
  onClick(): void;
}

/** Beside a line that is being written: the line keeps the focus. */
function FlashcardToolbarButton({
  disabled,
  icon: Picture,
  onClick,
  title,
}: FlashcardToolbarButtonProps): ReactElement {
  // StepPage puts its content in a form, where a button without `type="button"` would submit it.
  return (
    <button
      type="button"
      disabled={disabled}
      onMouseDown={(event) => {
        // Browsers move the focus on mouse down, not on click. Preventing that keeps the caret in
        // the line, and the click still comes.
        event.preventDefault();
        event.stopPropagation();
      }}
      onClick={onClick}
      className="flex shrink-0 flex-col items-center rounded-sm px-2 py-1 text-xs zq-clr-content-secondary enabled:hover:zq-clr-background-tertiary disabled:cursor-not-allowed disabled:opacity-50"
    >
      <Picture size={20} />
      {title}
    </button>
  );
}
