/*
 * Tells the student which flashcards come out of an explained part, from the record that the
 * lesson's progress holds for the slide. That record's status picks what is rendered: a waiting
 * line, an error with a retry, the titles, or nothing. The retry triggers the same job again for
 * the slide's block, and its loading state brings the waiting line back.
 */
import type { ReactElement } from "react";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { FlashcardFilledIcon } from "#client/ui/icons/icons.ts";
import { plainTextOf } from "#client/ui/markdown/spoken_text.tsx";
import { useLessonInPlay } from "../player/lesson_in_play.tsx";
import { knowledgeCardsOf } from "../review/kept_clusters.ts";
import { showLessonErrorToast } from "../run/lesson_errors.ts";

/** What of the explained part becomes flashcards. While they are written, or when that has failed, it says so. */
export function KnowledgeCards({ slide }: { slide: LessonSlide }): ReactElement | null {
  const { lesson, isFinished, progress, trigger } = useLessonInPlay();
  const { blockId = "" } = slide;
  const written = knowledgeCardsOf(slide, lesson, progress);
  // A failed trigger ends here as a toast, which is why the button can discard the promise of run.
  const retry = useAsyncAction(async () => {
    try {
      // The assertion holds because the retry button is rendered only where there is a trigger.
      await trigger!("knowledgeCards", { blockId });
    } catch (error) {
      const reason = translate("Making flashcards needs AI credits.");
      showLessonErrorToast(error, translate("The flashcards could not be written."), reason);
    }
  });
  const isOver = written && ["done", "error", "failed"].includes(written.status);
  // A running retry comes first, otherwise the old error would stay visible meanwhile. Once
  // isFinished is set nothing is waited for: a missing record renders nothing, and any status but
  // "done" counts as failed.
  if (retry.isLoading || (!isFinished && !isOver)) {
    return <p className="text-ui zq-clr-content-tertiary">{translate("Writing flashcards of this part…")}</p>;
  }
  if (!written) return null;
  const { clusters, errorMessage, status } = written;
  if (status !== "done") {
    return (
      <div className="flex items-center gap-3 text-ui">
        <span className="text-(--danger)">{errorMessage ?? translate("The flashcards could not be written.")}</span>
        {trigger && (
          <Button size="small" onClick={() => void retry.run()}>
            {translate("Try again")}
          </Button>
        )}
      </div>
    );
  }
  // Finished without a single cluster: there are no titles to name.
  if (clusters.length === 0) return null;
  return (
    <p className="flex items-center gap-2 text-ui zq-clr-content-secondary">
      <FlashcardFilledIcon size={16} className="shrink-0" />
      {translate("Becomes flashcards: {{titles}}", {
        titles: clusters.map(({ title }) => plainTextOf(title, true)).join(", "),
      })}
    </p>
  );
}
