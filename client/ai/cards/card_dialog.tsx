import { type MouseEvent, type ReactElement, useEffect, useMemo, useRef, useState } from "react";
import { type CardProblem, checkCardsCorrectness } from "#client/ai_calls/grading/check_cards.ts";
import { AiModelId, getAiModelLabel } from "#client/ai_calls/models/model_choice.ts";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { getDisabledAiFeatureMessage } from "#client/settings/ai_feature_tree.ts";
import { AiFeature, isMagicCopyPasteEnabled } from "#client/settings/ai_features.ts";
import { getAiFeatureNoticeToastOptions } from "#client/ui/controls/ai_feature_notice.tsx";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CloseIcon } from "#client/ui/icons/icons.ts";
import { closePopup, PopupHostId, setCloseQuestion } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { type CardOptions, cardKinds, getCardOptions } from "./card_options.ts";
import { CardRun, type CardSection } from "./card_run.ts";
import { CardSettings, summaryOf } from "./card_settings.tsx";
import { citedSentence, type GeneratedCardItem, sourceSentencesOf, toQuestionAndAnswer } from "./generated_cards.ts";
import { type CardPlace, saveGeneratedCards } from "./save_cards.ts";
import { checkSectionSizes, type SectionSizeCheck } from "./section_sizes.ts";
import { placed, WrittenCards } from "./written_cards.tsx";

export interface CardDialogProps {
  /** Above the text. */
  title: string;
  sections: readonly CardSection[];
  place: CardPlace;
  /** The PDF, page or document that the text comes from. */
  source: ZibObject;
}

const { AI_GENERATION } = PopupHostId;
const feature = AiFeature.MagicCopyPasteFlashcards;
const close = () => closePopup(false, false, AI_GENERATION);

/** Makes flashcards of a text: first how they are to be, then the cards as they come, of which people keep some. */
export function CardDialog({ title, sections, place, source }: CardDialogProps): ReactElement | null {
  const isEnabled = useReactive(isMagicCopyPasteEnabled, [], "AICardGenerationDialog.generationFeatureEnabled");
  const options = useReactive(getCardOptions, [], "cardOptions");
  const [chosen, setChosen] = useState<ReadonlySet<CardSection>>(() => new Set(sections));
  const [run, setRun] = useState<CardRun>();
  const about = useMemo(() => [source, place.parent], [source, place.parent]);
  const [pointedAt, setPointedAt] = useState<string>();

  useEffect(() => {
    if (isEnabled) return;
    toast.info(getDisabledAiFeatureMessage(feature), getAiFeatureNoticeToastOptions(feature));
    void close();
  }, [isEnabled]);
  useEffect(() => () => run?.stop(), [run]);

  const { genMode, levelOfDetail, model } = options;
  const size = useMemo(
    () => (genMode === "quiz" ? undefined : checkSectionSizes([...chosen], levelOfDetail, model)),
    [chosen, genMode, levelOfDetail, model],
  );

  if (!isEnabled) return null;
  const isReady =
    chosen.size > 0 &&
    (!size || size.status === "ok") &&
    (options.genMode === "quiz" || cardKinds().some(({ kind }) => options[kind]));
  return (
    <div className="flex h-full flex-col">
      <div className="flex min-h-0 flex-1">
        <SourceText
          title={title}
          sections={sections}
          chosen={chosen}
          onChoose={run ? undefined : setChosen}
          pointedAt={pointedAt}
        />
        <div className="flex min-w-0 flex-1 flex-col">
          <header className="flex items-center justify-between px-6 pt-4 pb-2">
            <h2 className="font-semibold text-md">{translate("Flashcards")}</h2>
            <IconButton
              icon={CloseIcon}
              label={translate("Close")}
              onClick={() => void closePopup(true, true, AI_GENERATION)}
            />
          </header>
          {run ? (
            <Results run={run} place={place} source={source} about={about} options={options} onPoint={setPointedAt} />
          ) : (
            <>
              <div className="min-h-0 flex-1 overflow-y-auto px-6 py-2">
                <CardSettings options={options} />
              </div>
              <footer className="flex h-16 shrink-0 items-center justify-end gap-2 border-t px-6">
                {size && size.status !== "ok" && (
                  <p role="alert" className="flex-1 text-ui zq-clr-content-secondary">
                    {adviceFor(size)}
                  </p>
                )}
                <Button
                  kind="primary"
                  data-autofocus
                  disabled={!isReady}
                  onClick={() =>
                    setRun(
                      new CardRun(
                        sections.filter((section) => chosen.has(section)),
                        options,
                        about,
                      ),
                    )
                  }
                >
                  {translate("Generate")}
                </Button>
              </footer>
            </>
          )}
        </div>
      </div>
      <span className="absolute bottom-0 left-0 w-[400px] truncate px-6 text-ui leading-[64px] zq-clr-content-secondary max-[900px]:hidden">
        {summaryOf(options)}
      </span>
    </div>
  );
}

function adviceFor({ status, alternativeModels, tooLongSections }: SectionSizeCheck): string {
  const texts = { title: tooLongSections[0], models: alternativeModels.map(getAiModelLabel).join(", ") };
  return status === "switch-model"
    ? translate("“{{title}}” has too many cards for this model. Choose one of these: {{models}}", texts)
    : translate("“{{title}}” is too long for so many cards. Choose fewer cards, or a shorter text.", texts);
}

interface SourceTextProps {
  title: string;
  sections: readonly CardSection[];
  chosen: ReadonlySet<CardSection>;
  /** Missing once cards are being written. */
  onChoose?(chosen: ReadonlySet<CardSection>): void;
  /** The sentence of the card under the pointer. */
  pointedAt?: string;
}

function SourceText({ title, sections, chosen, onChoose, pointedAt }: SourceTextProps): ReactElement {
  const text = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (pointedAt) text.current?.querySelector("mark")?.scrollIntoView({ block: "nearest" });
  }, [pointedAt]);
  const shown = onChoose ? sections : sections.filter((section) => chosen.has(section));
  return (
    <aside className="flex w-[400px] shrink-0 flex-col border-r zq-clr-background-secondary max-[900px]:hidden">
      <h2 className="truncate px-6 pt-4 pb-2 font-semibold text-md">{title}</h2>
      <div ref={text} className="min-h-0 flex-1 select-text overflow-y-auto px-6 pb-6">
        {shown.map((section) => (
          <section key={section.title} className="mb-4">
            {sections.length > 1 && (
              <Checkbox
                className="mb-1 font-medium"
                label={section.title}
                checked={chosen.has(section)}
                disabled={!onChoose}
                onChange={(isChosen) => {
                  const others = [...chosen].filter((each) => each !== section);
                  onChoose?.(new Set(isChosen ? [...others, section] : others));
                }}
              />
            )}
            {section.text.split(/\n+/).map((paragraph, i) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the text stays as it is
              <p key={i} className="mb-3 text-ui leading-relaxed zq-clr-content-secondary">
                {pointedAt && paragraph.includes(pointedAt)
                  ? sourceSentencesOf(paragraph).map((sentence) =>
                      sentence === pointedAt ? (
                        <mark key={sentence} className="bg-transparent zq-clr-content-accent">
                          {sentence}{" "}
                        </mark>
                      ) : (
                        `${sentence} `
                      ),
                    )
                  : paragraph}
              </p>
            ))}
          </section>
        ))}
      </div>
      <div className="h-16 shrink-0 border-t" />
    </aside>
  );
}

interface ResultsProps {
  run: CardRun;
  place: CardPlace;
  source: ZibObject;
  about: readonly ZibObject[];
  options: CardOptions;
  onPoint(sentence: string | undefined): void;
}

function Results({ run, place, source, about, options, onPoint }: ResultsProps): ReactElement {
  const isCheckedByModel = options.genMode === "quiz" || options.model === AiModelId.KESSARO_FLASHCARDS;
  const results = run.results.useHook();
  const [leftOut, setLeftOut] = useState<ReadonlySet<string>>(new Set());
  const [problems, setProblems] = useState<ReadonlyMap<string, CardProblem>>();
  const [isSaving, setSaving] = useState(false);
  const lastPressed = useRef<string>(undefined);

  const cards = placed(results, "").flatMap(([place, { section, groups }], sectionIndex) =>
    placed(groups, place).flatMap(([group, { concept, flashcards }]) =>
      placed(flashcards, group).map(([id, card]) => ({
        id,
        item: { concept, card, sectionIndex: String(sectionIndex + 1), sectionTitle: section.title },
        sentence: citedSentence(section.text, card.citation),
      })),
    ),
  );
  const kept = cards.filter(({ id }) => !leftOut.has(id));
  const isWriting = results.some(({ status }) => status === "waiting" || status === "writing");
  const hasFailed = results.some(({ status }) => status === "failed");

  useEffect(() => {
    const count = cards.length;
    const text =
      count === 1
        ? translate("Really discard 1 generated flashcard?")
        : translate("Really discard {{count, number}} generated flashcards?", { count });
    setCloseQuestion(count > 0 && !isSaving ? text : undefined, AI_GENERATION);
  }, [cards.length, isSaving]);

  const press = (id: string, { shiftKey }: MouseEvent) => {
    const ids = cards.map((card) => card.id);
    const from = shiftKey && lastPressed.current ? ids.indexOf(lastPressed.current) : ids.indexOf(id);
    const [first, last] = [from, ids.indexOf(id)].sort((a, b) => a - b) as [number, number];
    const next = new Set(leftOut);
    for (const each of ids.slice(first, last + 1)) leftOut.has(id) ? next.delete(each) : next.add(each);
    lastPressed.current = id;
    setLeftOut(next);
  };

  const save = async () => {
    setSaving(true);
    try {
      if (!isCheckedByModel && !problems) {
        const found = await findProblems(kept, results.map(({ section }) => section.text).join("\n"), about);
        setProblems(found);
        // They are looked at first. A further press saves them all the same.
        if (found.size > 0) return;
      }
      const cards = kept.map(({ item, sentence }) => ({ ...item, sentence }));
      const joinsOwnConcepts = options.mergeWithExistingCDFAndPutInPortal;
      const saved = await tellingWhenSlow(saveGeneratedCards(cards, place, { source, joinsOwnConcepts }));
      setCloseQuestion(undefined, AI_GENERATION);
      await close();
      const count = kept.length;
      const text = count === 1 ? translate("Saved 1 card.") : translate("Saved {{count, number}} cards.", { count });
      const { show = (note: ZibObject) => void note.goToZib() } = place;
      toast.success(text, { action: { label: translate("Show"), run: () => saved[0] && show(saved[0]) } });
    } catch (error) {
      console.error("Generated cards could not be saved", error);
      toast.error(translate("The cards could not be saved. Please try again."));
    } finally {
      setSaving(false);
    }
  };

  return (
    <>
      <div className="min-h-0 flex-1 overflow-y-auto px-6 pb-6">
        <WrittenCards
          results={results}
          leftOut={leftOut}
          problems={problems}
          onPress={press}
          onPoint={(id) => onPoint(cards.find((card) => card.id === id)?.sentence)}
        />
      </div>
      <footer className="flex h-16 shrink-0 items-center gap-2 border-t px-6 text-ui">
        <span role="status" className="flex-1 zq-clr-content-secondary">
          {isWriting
            ? translate("Writing cards")
            : problems?.size
              ? translate("Some cards may be wrong. Look at them before you save.")
              : cards.length === 0 && !hasFailed && translate("Nothing in this text makes a card.")}
        </span>
        {isWriting && <Button onClick={() => run.stop()}>{translate("Stop")}</Button>}
        {!isWriting && hasFailed && <Button onClick={() => run.tryAgain()}>{translate("Try again")}</Button>}
        <Button
          kind="primary"
          isLoading={isSaving}
          disabled={isWriting || kept.length === 0}
          onClick={() => void save()}
        >
          {kept.length === 1
            ? translate("Save 1 card")
            : translate("Save {{count, number}} cards", { count: kept.length })}
        </Button>
      </footer>
    </>
  );
}

const SLOW_SAVE_MS = 30_000;
const SLOW_SAVE = "cards-save-slowly";

/** Who presses again meanwhile, or starts the application anew, would have the cards twice. */
async function tellingWhenSlow<T>(saving: Promise<T>): Promise<T> {
  const timer = setTimeout(() => {
    reportErrorToSentry("AI card generation save timed out");
    const text =
      "Saving is taking longer than expected. Your cards may already have been added — check the document before saving again, so you do not end up with duplicates.";
    toast.error(translate(text), { id: SLOW_SAVE, autoClose: false });
  }, SLOW_SAVE_MS);
  try {
    return await saving;
  } finally {
    clearTimeout(timer);
    toast.dismiss(SLOW_SAVE);
  }
}

/** None when nobody could look: that is no reason to keep people from their cards. */
async function findProblems(
  cards: readonly { id: string; item: GeneratedCardItem }[],
  text: string,
  about: readonly ZibObject[],
): Promise<Map<string, CardProblem>> {
  try {
    const items = cards.map(({ item }) => toQuestionAndAnswer(item));
    const found = await checkCardsCorrectness(items, text, about);
    return new Map([...found].map(([index, problem]) => [cards[index]!.id, problem]));
  } catch (error) {
    console.warn("Generated cards were not checked", error);
    return new Map();
  }
}
