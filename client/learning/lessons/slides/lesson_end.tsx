/*
 * Closes a lesson with its figures, the things to remember and the ways to go on. Counts come from
 * the lesson in play and from the clusters and figures that are kept as cards. The trophy, the
 * summaries and the buttons wait until the progress says that the lesson has ended. Summaries are
 * fetched by an effect on mount and stored as activity state, while the deck is looked up
 * reactively and may turn up later.
 */
import { type ReactElement, useEffect } from "react";
import { getLearningContentReactive } from "#client/model/payloads/learning_content.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { LessonCardCluster } from "#client/records/lessons/lesson.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { FlashcardFilledIcon } from "#client/ui/icons/icons.ts";
import { GraduationCapMascot } from "#client/ui/mascot/graduation_cap_mascot.tsx";
import { openLessonSection } from "../open_lesson.ts";
import { useActivity, useLessonInPlay } from "../player/lesson_in_play.tsx";
import { summarizeSavedLessonCards } from "../review/card_names.ts";
import { clustersToKeep, figuresToKeep } from "../review/kept_clusters.ts";

/** What the student has done, and what may come next. */
export function LessonEnd(): ReactElement {
  const { isPartOfTour, lesson, progress, source, stats } = useLessonInPlay();
  const { sections, section, zib } = source;
  // The search starts right after the current section and passes over those that the student does
  // not want. After the last one there is nothing, and so no button.
  const nextSection = sections.slice(sections.indexOf(section) + 1).find(({ dontWantToLearn }) => !dontWantToLearn);
  const clusters = clustersToKeep(lesson, progress);
  const figures = figuresToKeep(lesson, progress);
  // Each question and each figure label is a card of its own: clusters with 2 and 3 questions and
  // a figure with 4 labels make 9.
  const cardCount = [...clusters.map(({ questions }) => questions), ...figures.map(({ labels }) => labels)].flat()
    .length;
  // Its cards may still be on their way there when the lesson ends.
  const deck = useReactive(
    () => {
      // Until the section has a flashcard document the id is undefined. Both reads are reactive,
      // so the practice button can appear without a reload.
      const { flashcardsDocZibId } = getLearningContentReactive(zib).sections.get(section.sectionId) ?? {};
      return getZibCollection(zib.owner).findOneAsyncReactive(flashcardsDocZibId);
    },
    [source],
    "lessonDeck",
  );
  // Rounded to whole minutes, but at least one: 20 seconds give 0 and are shown as 1, while 90
  // seconds give 2.
  const minutes = Math.max(1, Math.round(stats.activeMs / 60_000));
  // The first fact is left out when nothing was answered, which would otherwise read "0 / 0".
  // Names serve as keys in the list, so they must differ.
  const facts = [
    ...(stats.answered > 0 ? [[translate("Right answers"), `${stats.correct} / ${stats.answered}`]] : []),
    [minutes === 1 ? translate("Minute") : translate("Minutes"), String(minutes)],
    [cardCount === 1 ? translate("Flashcard") : translate("Flashcards"), String(cardCount)],
  ];
  return (
    <div className="flex flex-col gap-6" data-test="Interactive Learn End">
      {progress.ended && <GraduationCapMascot pose="trophy" size={96} decorative />}
      <dl className="flex gap-8">
        {facts.map(([name, value]) => (
          <div key={name}>
            <dd className="font-bold text-2xl tabular-nums">{value}</dd>
            <dt className="text-ui zq-clr-content-secondary">{name}</dt>
          </div>
        ))}
      </dl>
      {progress.ended && <WhatToRemember clusters={clusters} />}
      {progress.ended && !isPartOfTour && (
        <div className="flex flex-wrap gap-2">
          {deck && cardCount > 0 && (
            <Button startEnhancer={FlashcardFilledIcon} onClick={() => deck.practiceAll()}>
              {translate("Practice the flashcards")}
            </Button>
          )}
          {nextSection && (
            <Button onClick={() => void openLessonSection(zib, nextSection)}>
              <span className="max-w-64 truncate">
                {translate("Next lesson: {{title}}", { title: nextSection.title })}
              </span>
            </Button>
          )}
        </div>
      )}
    </div>
  );
}

/** A line for each card, written once. Without a server there are none. */
function WhatToRemember({ clusters }: { clusters: readonly LessonCardCluster[] }): ReactElement | null {
  const { source } = useLessonInPlay();
  const [summaries, setSummaries] = useActivity<Readonly<Record<string, string>> | null>("card-summaries", null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the lesson has ended
  useEffect(() => {
    // Summaries already in the activity state are used again instead of being asked for a second
    // time.
    if (summaries) return;
    let isLatest = true;
    void summarizeSavedLessonCards(source, clusters).then((written) => {
      // An empty result is not stored, so a later mount can try again.
      if (isLatest && written.size > 0) setSummaries(Object.fromEntries(written));
    });
    // After unmounting, a late reply must not write into the state any more.
    return () => {
      isLatest = false;
    };
  }, []);
  // Lines follow the order of the clusters, not that in which they were written. A cluster without
  // a summary adds no line, because flatMap drops the empty array.
  const written = clusters.flatMap(({ blockId }) => summaries?.[blockId] ?? []);
  if (written.length === 0) return null;
  return (
    <section>
      <h2 className="mb-1 font-semibold text-base">{translate("What to remember")}</h2>
      <ul className="flex list-disc flex-col gap-1 ps-5 text-base">
        {written.map((summary) => (
          <li key={summary}>
            <WithMarks>{summary}</WithMarks>
          </li>
        ))}
      </ul>
    </section>
  );
}

/** Between two "==" stand the words that matter. */
function WithMarks({ children }: { children: string }): ReactElement[] {
  // Splitting puts the marked words at odd places: "The ==nucleus== holds DNA" gives "The ",
  // "nucleus" and " holds DNA", of which place 1 is marked. A text that begins with "==" yields an
  // empty piece at place 0, so the count still holds.
  return children.split("==").map((piece, place) => {
    const key = `${place}`;
    if (place % 2 === 0) return <span key={key}>{piece}</span>;
    return (
      <mark key={key} className="rounded-xs bg-(--mark-yellow) px-0.5 text-inherit">
        {piece}
      </mark>
    );
  });
}
