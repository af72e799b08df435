/*
 * Holds the wording and the controls for what is asked about an uploaded PDF: the language to
 * teach in, how closely to keep to the text, and the topic. The components keep no state of their
 * own; they report a choice through a callback, and the page around them decides what follows.
 */
import type { ReactElement } from "react";
import { AiLanguages } from "#client/ai_calls/calls/ai_languages.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { languageOptions } from "#client/ui/controls/language_options.ts";
import { SearchableSelect } from "#client/ui/controls/searchable_select.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";

/**
 * A code that is not in the list is shown as it is, so a button or a sentence never lacks its
 * language.
 */
const nameOfLanguage = (code: string) => AiLanguages.find(({ iso }) => iso === code)?.name ?? code;

export const languageQuestionText = (detected: string): string =>
  translate("Your PDF is in {{language}}. Which language should I teach you in?", {
    language: nameOfLanguage(detected),
  });

interface LessonLanguageQuestionProps {
  /** Of the PDF. */
  detected: string;
  /** In which the person has learnt so far. */
  current: string;
  /**
   * Returns `unknown` so that an async handler fits too. The result is discarded here, so the
   * handler has to deal with its own failures.
   */
  onChoose(iso: string): unknown;
}

export function LessonLanguageQuestion({ current, detected, onChoose }: LessonLanguageQuestionProps): ReactElement {
  // The set keeps the PDF's language first and drops a duplicate: "de" and "en" give two buttons,
  // "en" and "en" just one. It also keeps the keys unique. The select holds no value, since a
  // choice there is reported at once, like a click on a button.
  return (
    <div className="flex w-80 max-w-full flex-col gap-2">
      {[...new Set([detected, current])].map((iso) => (
        <Button key={iso} size="large" onClick={() => void onChoose(iso)}>
          {nameOfLanguage(iso)}
        </Button>
      ))}
      <SearchableSelect<string | undefined>
        className="mt-2 w-full"
        aria-label={translate("Another language…")}
        placeholder={translate("Another language…")}
        searchPlaceholder={translate("Another language…")}
        options={languageOptions(AiLanguages)}
        value={undefined}
        onChange={(iso) => void onChoose(iso!)}
      />
    </div>
  );
}

/**
 * One page needs its own sentence, as more than the number changes. Any other count, 0 included,
 * takes the second text.
 */
export const detailQuestionText = (pages: number): string =>
  pages === 1
    ? translate(
        "Your PDF has a single page. Should I teach exactly what’s on it, or also explain what your teacher probably said in class?",
      )
    : translate(
        "Your PDF is short: {{pages, number}} pages. Should I teach exactly what’s on them, or also explain what your teacher probably said in class?",
        { pages },
      );

/** "fill": with what the pages leave out. */
export type LessonDetail = "strict" | "fill";

/**
 * The strict choice is the primary button and carries the autofocus mark, so it is the one put
 * forward.
 */
export function LessonDetailQuestion({ onChoose }: { onChoose(detail: LessonDetail): unknown }): ReactElement {
  return (
    <div className="flex w-80 max-w-full flex-col gap-2">
      <Button kind="primary" size="large" data-autofocus onClick={() => void onChoose("strict")}>
        {translate("Strictly my PDF, fewer explanations")}
      </Button>
      <Button size="large" onClick={() => void onChoose("fill")}>
        {translate("Also fill in the gaps (marked)")}
      </Button>
    </div>
  );
}

interface PdfTopicSuggestionsProps {
  topicTitle?: string;
  /** More may be known in a moment. */
  isReading: boolean;
  onPick(topic: string): void;
}

/** What the PDF seems to be about, so that nobody has to type it. */
export function PdfTopicSuggestions({ isReading, onPick, topicTitle }: PdfTopicSuggestionsProps): ReactElement | null {
  // Leaves four cases: nothing at all, a spinner alone, a title alone, or both. In the last one
  // the title can already be picked while reading goes on. An empty title counts as none, as for a
  // file named just ".pdf".
  if (!topicTitle && !isReading) return null;
  return (
    <div className="mt-4 flex flex-wrap items-center justify-center gap-2 text-ui zq-clr-content-secondary">
      {isReading && <Spinner size={14} />}
      {isReading ? translate("Reading your PDF…") : translate("From your PDF:")}
      {topicTitle && (
        <Button size="small" onClick={() => onPick(topicTitle)}>
          {topicTitle}
        </Button>
      )}
    </div>
  );
}
