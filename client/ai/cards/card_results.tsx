import { type MouseEvent, type ReactElement, useEffect, useRef, useState } from "react";
import { type CardProblem, checkCardsCorrectness } from "#client/ai_calls/grading/check_cards.ts";
import { AiModelId } from "#client/ai_calls/models/model_choice.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { issueReports } from "#client/ui/needs.ts";
import { closePopup, PopupHostId, setCloseQuestion } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { AppVersion } from "#libs/shared/app_version.ts";
import type { CardOptions } from "./card_options.ts";
import { type CardPicture, findCardPictures } from "./card_pictures.ts";
import { type CardRun, canBeTriedAgain } from "./card_run.ts";
import { citedSentence, type GeneratedCard, type GeneratedCardItem, toQuestionAndAnswer } from "./generated_cards.ts";
import { type CardPlace, saveGeneratedCards } from "./save_cards.ts";
import { SlowSaveWatch } from "./slow_save.ts";
import { placed, WrittenCards } from "./written_cards.tsx";

const { AI_GENERATION } = PopupHostId;

/** What was found in each card at which somebody has looked. One that is written again is another. */
type Checks = ReadonlyMap<GeneratedCard, CardProblem | undefined>;

interface ResultsProps {
  run: CardRun;
  place: CardPlace;
  source: ZibObject;
  about: readonly ZibObject[];
  options: CardOptions;
  onPoint(sentence: string | undefined): void;
}

/** The cards as they come, of which people keep some. */
export function WrittenResults({ run, place, source, about, options, onPoint }: ResultsProps): ReactElement {
  const results = run.results.useHook();
  const isQuiz = results.every((result) => result.options.genMode === "quiz");
  const [leftOut, setLeftOut] = useState<ReadonlySet<string>>(new Set());
  const [checks, setChecks] = useState<Checks>(new Map());
  const [pictures, setPictures] = useState<ReadonlyMap<string, CardPicture>>(new Map());
  const [isSaving, setSaving] = useState(false);
  const lastPressed = useRef<string>(undefined);
  const list = useRef<HTMLDivElement>(null);

  const cards = results.flatMap(({ id: place, section, groups, options: { genMode, model } }, sectionIndex) =>
    placed(groups, place).flatMap(([group, { concept, flashcards }]) =>
      placed(flashcards, group).map(([id, card]) => ({
        id,
        isOfQuiz: genMode === "quiz",
        isCheckedByModel: genMode !== "quiz" && model === AiModelId.KESSARO_FLASHCARDS,
        item: { concept, card, sectionIndex: String(sectionIndex + 1), sectionTitle: section.title },
        images: section.images,
        sentence: citedSentence(section.text, card.citation),
      })),
    ),
  );
  const kept = cards.filter(({ id }) => !leftOut.has(id));
  const problems = new Map(cards.map(({ id, item }) => [id, checks.get(item.card)]));
  const hasProblems = [...problems.values()].some((problem) => problem);
  const isWriting = results.some(({ status }) => status === "waiting" || status === "writing");
  const isIncomplete = results.some(canBeTriedAgain);

  useEffect(() => {
    const count = cards.length;
    const flashcards =
      count === 1
        ? translate("Really discard 1 generated flashcard?")
        : translate("Really discard {{count, number}} generated flashcards?", { count });
    const questions =
      count === 1
        ? translate("Really discard 1 generated quiz question?")
        : translate("Really discard {{count, number}} generated quiz questions?", { count });
    const text = isQuiz ? questions : flashcards;
    setCloseQuestion(count > 0 && !isSaving ? text : undefined, AI_GENERATION, {
      acceptButtonLabel: translate("Discard"),
    });
  }, [cards.length, isQuiz, isSaving]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the button that began or stopped the writing has gone, with the focus
  useEffect(() => {
    if (document.activeElement === document.body) list.current?.focus();
  }, [isWriting]);

  const press = (id: string, { shiftKey }: MouseEvent) => {
    // What is saved has been chosen already.
    if (isSaving) return;
    const ids = cards.map((card) => card.id);
    const from = shiftKey && lastPressed.current ? ids.indexOf(lastPressed.current) : ids.indexOf(id);
    const [first, last] = [from, ids.indexOf(id)].sort((a, b) => a - b) as [number, number];
    const next = new Set(leftOut);
    for (const each of ids.slice(first, last + 1)) leftOut.has(id) ? next.delete(each) : next.add(each);
    lastPressed.current = id;
    setLeftOut(next);
  };

  const pictureSearch = useAsyncAction(async () => {
    const wanted = kept.filter(({ id, isOfQuiz }) => !isOfQuiz && !pictures.has(id));
    const found = await findCardPictures(wanted, about);
    setPictures((before) => new Map([...before, ...found]));
    if (found.size === 0) toast.info(translate("No picture was found that fits."));
  });
  const removePicture = (id: string) => {
    setPictures((before) => new Map([...before].filter(([each]) => each !== id)));
  };
  const giveFeedback = () => {
    const texts = results.map(({ section }) => section.text).join("\n\n");
    const written = results.map(({ groups, unread }) => unread ?? JSON.stringify(groups, null, 2)).join("\n\n");
    const settings = JSON.stringify(options, null, 2);
    void issueReports().open!({
      anchor: "AICardGeneration",
      description: translate(
        "This feature is new. We're trying to make it really good. We'd really appreciate feedback here – please tell us why you didn't like these cards and how we can improve it!",
      ),
      enclosed: [translate("The text, and the cards made of it")],
      prepare: () => `Version: ${AppVersion}\nSettings: ${settings}\n\n${texts}\n\n${written}\n\n`,
    });
  };

  const save = async () => {
    setSaving(true);
    try {
      let allChecks = checks;
      const unchecked = kept
        .filter(({ isCheckedByModel, isOfQuiz, item }) => !isOfQuiz && !isCheckedByModel && !checks.has(item.card))
        .map(({ item }) => item);
      if (unchecked.length > 0) {
        const found = await checkCards(unchecked, results.map(({ section }) => section.text).join("\n"), about);
        allChecks = new Map([...checks, ...found]);
        setChecks(allChecks);
        // They are looked at first. A further press saves them all the same.
        if ([...found.values()].some((problem) => problem)) return;
      }
      const isFine = ({ card }: GeneratedCardItem) => allChecks.has(card) && !allChecks.get(card);
      const cards = kept.map(({ id, item, images, isCheckedByModel, sentence }) => ({
        ...item,
        images,
        sentence,
        picture: pictures.get(id),
        isChecked: isCheckedByModel || isFine(item),
      }));
      const watch = new SlowSaveWatch(cards.length);
      const saved = await watch.during(
        saveGeneratedCards(cards, place, {
          source,
          joinsOwnConcepts: options.mergeWithExistingCDFAndPutInPortal,
          marksSentences: options.includeCitations && source.hasPowerup(BuiltInPowerupCode.UploadedFile),
          onPhase: (phase) => watch.enter(phase),
        }),
      );
      setCloseQuestion(undefined, AI_GENERATION);
      await closePopup(false, false, AI_GENERATION);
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
      <div ref={list} tabIndex={-1} className="min-h-0 flex-1 overflow-y-auto px-6 pb-6 outline-none">
        <WrittenCards
          results={results}
          leftOut={leftOut}
          problems={problems}
          pictures={pictures}
          onRemovePicture={removePicture}
          onPress={press}
          onPoint={(id) => onPoint(cards.find((card) => card.id === id)?.sentence)}
        />
      </div>
      <footer className="flex h-16 shrink-0 items-center gap-2 border-t px-6 text-ui">
        <span role="status" className="flex-1 zq-clr-content-secondary">
          {isWriting
            ? translate("Writing cards")
            : hasProblems
              ? translate("Some cards may be wrong. Look at them before you save.")
              : cards.length === 0 && !isIncomplete && translate("Nothing in this text makes a card.")}
        </span>
        {!isWriting && (cards.length > 0 || results.some(({ unread }) => unread)) && issueReports().open && (
          <Button kind="quiet" onClick={giveFeedback}>
            {translate("Give feedback")}
          </Button>
        )}
        {!isWriting && kept.some(({ isOfQuiz }) => !isOfQuiz) && (
          <Button kind="quiet" isLoading={pictureSearch.isLoading} onClick={() => void pictureSearch.run()}>
            {translate("Find pictures")}
          </Button>
        )}
        {isWriting && <Button onClick={() => run.stop()}>{translate("Stop")}</Button>}
        {!isWriting && isIncomplete && <Button onClick={() => run.tryAgain()}>{translate("Try again")}</Button>}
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

/** Empty when nobody could look: that is no reason to keep people from their cards. */
async function checkCards(
  items: readonly GeneratedCardItem[],
  text: string,
  about: readonly ZibObject[],
): Promise<Checks> {
  try {
    const found = await checkCardsCorrectness(items.map(toQuestionAndAnswer), text, about);
    return new Map(items.map(({ card }, i) => [card, found.get(i)]));
  } catch (error) {
    console.warn("Generated cards were not checked", error);
    return new Map();
  }
}
