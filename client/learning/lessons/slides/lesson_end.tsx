import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { FlashcardFilledIcon } from "#client/ui/icons/icons.ts";
import { GraduationCapMascot } from "#client/ui/mascot/graduation_cap_mascot.tsx";
import { openLessonSection } from "../open_lesson.ts";
import { useLessonInPlay } from "../player/lesson_in_play.tsx";
import { clustersToKeep } from "../review/kept_clusters.ts";
import { findDeck } from "../review/saved_cards.ts";

/** What the student has done, and what may come next. */
export function LessonEnd(): ReactElement {
  const { lesson, progress, source, stats } = useLessonInPlay();
  const { sections, section, zib } = source;
  const nextSection = sections[sections.indexOf(section) + 1];
  const cardCount = clustersToKeep(lesson, progress).reduce((sum, { questions }) => sum + questions.length, 0);
  const deck = useAsync(() => findDeck(source), [source, cardCount, progress.ended]);
  const minutes = Math.max(1, Math.round(stats.activeMs / 60_000));
  const facts = [
    [translate("Right answers"), `${stats.correct} / ${stats.answered}`],
    [translate("Minutes"), String(minutes)],
    [translate("Flashcards"), String(cardCount)],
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
      {progress.ended && (
        <div className="flex gap-2">
          {deck && cardCount > 0 && (
            <Button startEnhancer={FlashcardFilledIcon} onClick={() => deck.practiceAll()}>
              {translate("Practise the flashcards")}
            </Button>
          )}
          {nextSection && (
            <Button onClick={() => void openLessonSection(zib, nextSection)}>
              {translate("Next lesson: {{title}}", { title: nextSection.title })}
            </Button>
          )}
        </div>
      )}
    </div>
  );
}
