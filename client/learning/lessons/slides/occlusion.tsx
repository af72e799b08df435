/*
 * Covers the labels of a figure and lets the student work with them in two ways. In the first a
 * name is given and its place is to be clicked; in the second a place is highlighted and its name
 * is to be typed or told. Both draw through the same covered picture, which gets told by label
 * index what is covered, asked or wrong. That index also ties labels to the stored finds and to
 * the review fields, so the order of the labels must not change.
 */
import { type ReactElement, useState } from "react";
import type { LessonSlide, OcclusionFigure } from "#client/records/lessons/lesson.ts";
import { translate } from "#client/runtime/translate.ts";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useActivity, useCompletion, useLessonInPlay, useTakeNext } from "../player/lesson_in_play.tsx";
import { labelFieldId } from "../review/review_answers.ts";
import { goToOpenQuestion, LessonCardTestView, useLessonCardTest } from "./asked_card.tsx";
import { LessonText } from "./lesson_text.tsx";
import { GradeVerdict } from "./verdict.tsx";

interface OcclusionProps {
  slide: LessonSlide;
  figure: OcclusionFigure;
  isActive: boolean;
}

/** Part of a page whose labels are covered. The student finds the place of each; a wrong one tells its name, and can be tried again. */
export function ImageOcclusion({ slide, figure }: Omit<OcclusionProps, "isActive">): ReactElement {
  const { complete } = useCompletion(slide);
  const { noteActivity } = useLessonInPlay();
  /** By label, whether it was found at once. */
  const [found, setFound] = useActivity<Readonly<Record<number, boolean>>>(`occlusion:${slide.blockId}`, {});
  // The label that was asked is kept with the miss, so that the miss can be told from one that
  // belongs to an earlier label.
  const [mistake, setMistake] = useState<{ asked: number; chosen: number }>();
  const { labels } = figure;
  // Labels are asked in their stored order. An entry of false counts as found too, hence the
  // comparison with undefined. Once all are found this is -1, which switches to the summary.
  const asked = labels.findIndex((_, i) => found[i] === undefined);
  // A miss lapses by itself when the next label is asked: with asked now 2, a mistake made at 1 no
  // longer matches, and the red outline goes without a reset.
  const wrong = mistake?.asked === asked ? mistake.chosen : undefined;
  // Handed down only while a label is asked, so labels[asked] exists whenever this runs.
  const choose = (chosen: number) => {
    // Names are compared, not places. Where two labels read the same, either place is right, and
    // the one that was asked is uncovered.
    if (labels[chosen].label !== labels[asked].label) {
      setMistake({ asked, chosen });
      return;
    }
    // True only without a miss on this label. After a miss the right click stores false, which
    // uncovers the label but keeps it out of the count of first tries.
    const next = { ...found, [asked]: wrong === undefined };
    noteActivity({ isRight: next[asked] });
    setFound(next);
    // Has to look at next, since found still holds the old value during this call.
    if (labels.every((_, i) => next[i] !== undefined)) complete();
  };
  return (
    <div className="flex flex-col gap-4" data-test="Interactive Learn Occlusion">
      {asked >= 0 ? (
        <h2 className="font-semibold text-lg">
          <LessonText inline>{translate("Where is “{{label}}”?", { label: labels[asked].label })}</LessonText>
        </h2>
      ) : (
        <GradeVerdict verdict="correct">
          {translate("{{right, number}} of {{count, number}} at the first try", {
            right: Object.values(found).filter(Boolean).length,
            count: labels.length,
          })}
        </GradeVerdict>
      )}
      <CoveredFigure
        figure={figure}
        isCovered={(i) => asked >= 0 && found[i] === undefined}
        wrong={wrong}
        onChoose={asked >= 0 ? choose : undefined}
      />
      {wrong !== undefined && <OcclusionTryAgainNotice chosenPartName={labels[wrong].label} />}
    </div>
  );
}

function OcclusionTryAgainNotice({ chosenPartName: name }: { chosenPartName: string }): ReactElement {
  // A label may have an empty name; then the notice asks for another try without naming the part.
  return (
    <div role="status" className="rounded-md border border-(--danger)/40 bg-(--danger-soft) px-4 py-3 text-base">
      <p className="font-semibold text-(--danger) text-ui">{translate("Not quite")}</p>
      {name ? translate("{{name}} is outlined in red on the image. Try again.", { name }) : translate("Try again.")}
    </div>
  );
}

/** Asks for the names, as practice will. */
export function FigureReview({ slide, figure, isActive }: OcclusionProps): ReactElement {
  const { lesson, reviews } = useLessonInPlay();
  const { complete } = useCompletion(slide);
  // The question is the same for every label, so only the highlighted cover tells which one is
  // meant. The id links the field to its cover.
  const cardFields = figure.labels.map(({ label }, i) => ({
    id: labelFieldId(figure, i),
    question: translate("What is under the blue cover?"),
    answer: label,
  }));
  const test = useLessonCardTest({
    slide,
    data: { cardFields },
    startsAtOnce: true,
    onDone: complete,
    // Reviews may be absent, and then the result is not recorded. The lesson does not wait for the
    // recording.
    onResult: (fieldId, result) => void reviews?.add({ generationId: lesson.generationId, slide, fieldId, result }),
  });
  useTakeNext(isActive, () => goToOpenQuestion(test));
  const idOf = (i: number) => labelFieldId(figure, i);
  // A cover goes as soon as its field has a result, whatever the verdict. Without an active field
  // the index is -1, and no cover is highlighted.
  return (
    <>
      <CoveredFigure
        figure={figure}
        isCovered={(i) => !test.resultsByFieldId[idOf(i)]}
        asked={figure.labels.findIndex((_, i) => idOf(i) === test.activeField?.id)}
      />
      <LessonCardTestView test={test} isActive={isActive} canSkip />
    </>
  );
}

function CoveredFigure({
  figure,
  isCovered,
  asked,
  wrong,
  onChoose,
}: {
  figure: OcclusionFigure;
  isCovered(label: number): boolean;
  asked?: number;
  /** It was taken for another one. */
  wrong?: number;
  onChoose?(label: number): void;
}): ReactElement | null {
  const { pages } = useLessonInPlay();
  const { page, crop, labels } = figure;
  // A failure becomes null, to keep it apart from undefined, which stands for a picture that is
  // still loading. Otherwise the spinner would never end.
  const picture = useAsync(() => pages.figure(page, crop).catch(() => null), [pages, figure]);
  if (picture === undefined) return <CenteredSpinner />;
  // The lesson goes on without it.
  if (!picture) return <p className="text-base">{translate("The page with this figure could not be shown.")}</p>;
  const [left, top, width, height] = crop;
  // Rectangles are given in the coordinates of the page and have to be moved into the crop. With a
  // crop that starts at 0.2 and is 0.5 wide, a label at x 0.3 with width 0.1 lands at 20% and is
  // 20% wide. Percentages keep the covers in place at any size of the picture.
  const percent = (part: number) => `${100 * part}%`;
  return (
    <div className="relative overflow-hidden rounded-md border">
      <img src={picture} alt="" className="block w-full" />
      {labels.map(({ rect: [x, y, w, h] }, i) => {
        // Returning null instead of filtering beforehand keeps i the index in the full list, which
        // the key, the callback and the comparisons below rely on.
        if (!isCovered(i)) return null;
        // When a place is to be found, asked is not passed, so that no cover gives the answer
        // away.
        const look = i === asked ? "bg-(--content-accent)" : "bg-(--border-strong)";
        return (
          <button
            // biome-ignore lint/suspicious/noArrayIndexKey: labels keep their places
            key={i}
            type="button"
            disabled={!onChoose}
            aria-label={translate("Covered part {{place, number}}", { place: i + 1 })}
            onClick={() => onChoose?.(i)}
            className={`absolute rounded-xs enabled:hover:bg-(--content-accent) ${look} ${i === wrong ? "outline-3 outline-(--danger)" : ""}`}
            style={{
              left: percent((x - left) / width),
              top: percent((y - top) / height),
              width: percent(w / width),
              height: percent(h / height),
            }}
          />
        );
      })}
    </div>
  );
}
