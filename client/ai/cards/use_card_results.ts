/*
 * Keeps the state of the dialog in which generated cards are looked through and saved. The results
 * of a run are flattened into cards, and what people leave out, the pictures and the checks are
 * kept beside them, under the id of a card or the card itself. Saving first has a model look at
 * kept cards that nobody has checked, and stops once if it finds mistakes, so that people see
 * them. Then the cards go to saveGeneratedCards, watched for slowness. While this runs, presses on
 * cards do nothing and closing asks no question.
 */
import { type MouseEvent, useEffect, useRef, useState } from "react";
import type { AboutNotes } from "#client/ai_calls/calls/may_use_ai.ts";
import { type CardProblem, checkCardsCorrectness } from "#client/ai_calls/grading/check_cards.ts";
import { AiModelId } from "#client/ai_calls/models/model_choice.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { closePopup, PopupHostId, setCloseQuestion } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { CardOptions } from "./card_options.ts";
import { type CardPicture, findCardPictures } from "./card_pictures.ts";
import type { CardRun, SectionResult } from "./card_run.ts";
import { citedSentence, type GeneratedCard, type GeneratedCardItem, toQuestionAndAnswer } from "./generated_cards.ts";
import { type CardPlace, saveGeneratedCards } from "./save_cards.ts";
import { SlowSaveWatch } from "./slow_save.ts";
import { placed } from "./written_cards.tsx";

const { AI_GENERATION } = PopupHostId;

/** What was found in each card at which somebody has looked. One that is written again is another. */
type Checks = ReadonlyMap<GeneratedCard, CardProblem | undefined>;

export interface CardsToKeep {
  run: CardRun;
  place: CardPlace;
  source: ZibObject;
  about: AboutNotes;
  options: CardOptions;
}

/** The cards as they come, which of them are kept, and what becomes of these. */
export function useCardResults(props: CardsToKeep) {
  const results = props.run.results.useHook();
  // Made anew on each render, and so are the items. The card inside an item stays the object from
  // the results, which is why checks are kept by it.
  const cards = cardsOf(results);
  const { kept, leftOut, press } = useKeptCards(cards);
  const { pictures, pictureSearch, removePicture } = usePictures(kept, props.about);
  const { checks, isSaving, save } = useCardSaving(props, results, kept, pictures);
  // This is true as well while there are no results, but then there are no cards and no question
  // is asked.
  const isQuiz = results.every((result) => result.options.genMode === "quiz");
  useDiscardQuestion(cards.length, isQuiz, isSaving);
  // In problems, a card that nobody has looked at and one that was found right are the same: both
  // give undefined.
  return {
    ...{ results, cards, kept, leftOut, pictures, pictureSearch, removePicture, isSaving, save },
    problems: new Map(cards.map(({ id, item }) => [id, checks.get(item.card)])),
    press(id: string, event: MouseEvent): void {
      // What is saved has been chosen already.
      if (!isSaving) press(id, event);
    },
  };
}

type WrittenCard = ReturnType<typeof cardsOf>[number];

function cardsOf(results: readonly SectionResult[]) {
  // The index is raised by one, so the first result is section "1".
  return results.flatMap(({ id: place, section, groups, options: { genMode, model } }, sectionIndex) =>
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
}

function useKeptCards(cards: readonly WrittenCard[]) {
  // Holds what is left out rather than what is kept, so cards that arrive later are kept without a
  // press.
  const [leftOut, setLeftOut] = useState<ReadonlySet<string>>(new Set());
  const lastPressed = useRef<string>(undefined);
  const press = (id: string, { shiftKey }: MouseEvent) => {
    const ids = cards.map((card) => card.id);
    // Without Shift the range starts and ends at the pressed card. With it, the range starts at
    // the card pressed before.
    const from = shiftKey && lastPressed.current ? ids.indexOf(lastPressed.current) : ids.indexOf(id);
    // Sorted, so that a range can also be drawn upwards.
    const [first, last] = [from, ids.indexOf(id)].sort((a, b) => a - b) as [number, number];
    const next = new Set(leftOut);
    // The whole range follows the pressed card instead of each card being flipped. Of a to e, a
    // press on b leaves it out; Shift and d, which is still kept, then leaves out b, c and d.
    for (const each of ids.slice(first, last + 1)) leftOut.has(id) ? next.delete(each) : next.add(each);
    lastPressed.current = id;
    setLeftOut(next);
  };
  return { kept: cards.filter(({ id }) => !leftOut.has(id)), leftOut, press };
}

function usePictures(kept: readonly WrittenCard[], about: AboutNotes) {
  const [pictures, setPictures] = useState<ReadonlyMap<string, CardPicture>>(new Map());
  const pictureSearch = useAsyncAction(async () => {
    // Searches only for kept cards without a picture, and not for quiz questions. One whose
    // picture was removed is searched for again.
    const wanted = kept.filter(({ id, isOfQuiz }) => !isOfQuiz && !pictures.has(id));
    const found = await findCardPictures(wanted, about);
    // Adds to the pictures of this moment, not to those from the start of the search, so one
    // removed meanwhile does not come back.
    setPictures((before) => new Map([...before, ...found]));
    if (found.size === 0) toast.info(translate("No picture was found that fits."));
  });
  const removePicture = (id: string) => {
    setPictures((before) => new Map([...before].filter(([each]) => each !== id)));
  };
  return { pictures, pictureSearch, removePicture };
}

function useCardSaving(
  { about, options, place, source }: CardsToKeep,
  results: readonly SectionResult[],
  kept: readonly WrittenCard[],
  pictures: ReadonlyMap<string, CardPicture>,
) {
  const [checks, setChecks] = useState<Checks>(new Map());
  const [isSaving, setSaving] = useState(false);
  /** Whoever closes the dialog now has pressed "Save" before, and may have opened another one. */
  const isOpen = useRef(true);
  useEffect(() => {
    // Set again here because React's Strict Mode runs the effect, its cleanup and the effect once
    // more. Otherwise the dialog would count as closed from the start.
    isOpen.current = true;
    return () => {
      isOpen.current = false;
    };
  }, []);
  const saveAll = async (closing: AbortSignal) => {
    setSaving(true);
    try {
      // A local copy, as setChecks changes checks only for the next render, while isFine needs the
      // new findings in this run.
      let allChecks = checks;
      // Cards with an entry are not sent again, so a second press after mistakes were shown goes
      // straight on to saving.
      const unchecked = kept
        .filter(({ isCheckedByModel, isOfQuiz, item }) => !isOfQuiz && !isCheckedByModel && !checks.has(item.card))
        .map(({ item }) => item);
      if (unchecked.length > 0) {
        const found = await checkCards(
          unchecked,
          results.map(({ section }) => section.text).join("\n"),
          about,
          closing,
        );
        allChecks = new Map([...checks, ...found]);
        setChecks(allChecks);
        // They are looked at first. A further press saves them all the same.
        if (isOpen.current && [...found.values()].some((problem) => problem)) return;
      }
      // Needs both: an entry shows that the card was looked at, and an empty one that nothing was
      // wrong. After a failed check there is no entry, and the card is saved as unchecked.
      const isFine = ({ card }: GeneratedCardItem) => allChecks.has(card) && !allChecks.get(card);
      const cards = kept.map(({ id, item, images, isCheckedByModel, sentence }) => ({
        ...item,
        images,
        sentence,
        picture: pictures.get(id),
        isChecked: isCheckedByModel || isFine(item),
      }));
      // Has to exist before the save is called, which may tell its first phase before it returns a
      // promise.
      const watch = new SlowSaveWatch(cards.length);
      const saved = await watch.during(
        saveGeneratedCards(cards, place, {
          source,
          joinsOwnConcepts: options.mergeWithExistingCDFAndPutInPortal,
          marksSentences: options.includeCitations && source.hasPowerup(BuiltInPowerupCode.UploadedFile),
          onPhase: (phase) => watch.enter(phase),
        }),
      );
      if (isOpen.current) {
        // The cards are in the document by now, so closing must not ask whether to discard them.
        setCloseQuestion(undefined, AI_GENERATION);
        await closePopup(false, false, AI_GENERATION);
      }
      // Counts cards and not the saved notes, which may be fewer: several cards of one concept
      // stand below one line.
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
  const save = () => {
    const closing = new AbortController();
    const saving = saveAll(closing.signal);
    // A window that closes can't wait until a model has looked for mistakes.
    const write = () => {
      // Ends only the check, not the save. If the check fails by this, checkCards answers an empty
      // map and the cards are saved unchecked.
      closing.abort();
      return saving;
    };
    // The work is registered at once, and what add returns is called when saving ends, whether it
    // saved, stopped for mistakes or failed. saveAll catches its errors, so whoever waits for
    // write gets no rejection from a failed save.
    return saving.finally(unwrittenWork.add({ has: () => true, write }));
  };
  return { checks, isSaving, save };
}

/** Whoever closes the dialog with cards in it is asked first. */
function useDiscardQuestion(count: number, isQuiz: boolean, isSaving: boolean): void {
  useEffect(() => {
    const flashcards =
      count === 1
        ? translate("Really discard 1 generated flashcard?")
        : translate("Really discard {{count, number}} generated flashcards?", { count });
    const questions =
      count === 1
        ? translate("Really discard 1 generated quiz question?")
        : translate("Really discard {{count, number}} generated quiz questions?", { count });
    const text = isQuiz ? questions : flashcards;
    // The count includes cards that were left out, as they are lost on closing, too. Without
    // cards, or during a save, undefined takes the question away.
    setCloseQuestion(count > 0 && !isSaving ? text : undefined, AI_GENERATION, {
      acceptButtonLabel: translate("Discard"),
    });
  }, [count, isQuiz, isSaving]);
}

/** Empty when nobody could look: that is no reason to keep people from their cards. */
async function checkCards(
  items: readonly GeneratedCardItem[],
  text: string,
  about: AboutNotes,
  signal: AbortSignal,
): Promise<Checks> {
  try {
    const found = await checkCardsCorrectness(items.map(toQuestionAndAnswer), text, about, { signal });
    // Each card gets an entry, with undefined where no problem was found at its index. That tells
    // a checked card from one nobody looked at.
    return new Map(items.map(({ card }, i) => [card, found.get(i)]));
  } catch (error) {
    console.warn("Generated cards were not checked", error);
    return new Map();
  }
}
