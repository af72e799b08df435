import { type ReactElement, useMemo, useState } from "react";
import { typingShortcuts } from "#client/editor/line/input/typing_shortcuts.ts";
import { lineTextOf } from "#client/editor/line/line_text.ts";
import { RichTextEditor3 } from "#client/editor/line/rich_text_editor3.tsx";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";

interface FlashcardsInNotesIntroProps {
  onPractice(card: { question: RichText; answer: RichText }): unknown;
}

/** A line to try it on, as in a document. It is no note: nothing is kept of it. */
export function FlashcardsInNotesIntro({ onPractice }: FlashcardsInNotesIntroProps): ReactElement {
  const [text, setText] = useState<RichText>([]);
  const [isBusy, setBusy] = useState(false);
  const plugins = useMemo(() => [typingShortcuts()], []);
  const { key, value = [] } = lineTextOf(text);
  const isCard = [key, value].every((side) => !RichTextStore.empty(RichTextStore.trim(side)));
  const practice = async () => {
    setBusy(true);
    try {
      await onPractice({ question: RichTextStore.trim(key), answer: RichTextStore.trim(value) });
    } finally {
      setBusy(false);
    }
  };
  return (
    <section>
      <h2 className="font-semibold text-lg">{translate("In Kessaro, you make flashcards directly in your notes.")}</h2>
      <p className="mt-1 text-base zq-clr-content-secondary">
        {translate("Write a question, then >> and its answer.")}
      </p>
      <div className="mt-4 flex items-baseline gap-3 rounded-md border px-4 py-3 zq-clr-border zq-clr-background-elevated">
        <span
          aria-hidden
          className="size-1.5 shrink-0 -translate-y-0.5 rounded-full bg-current zq-clr-content-tertiary"
        />
        <RichTextEditor3
          className="min-w-0 flex-1 text-md"
          text={text}
          setText={setText}
          placeholder={translate("The capital of Australia >> Canberra")}
          plugins={plugins}
          // One line is one card here.
          onPressedEnter={() => isCard && !isBusy && void practice()}
        />
      </div>
      {isCard && (
        <Button kind="primary" size="large" className="mt-4" isLoading={isBusy} onClick={() => void practice()}>
          {translate("Go practice this flashcard")}
        </Button>
      )}
    </section>
  );
}
