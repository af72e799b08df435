import { type ReactElement, useEffect, useState } from "react";
import type { LessonSlide, OcclusionFigure } from "#client/records/lessons/lesson.ts";
import { translate } from "#client/runtime/translate.ts";
import { useCompletion, useLessonInPlay } from "../player/lesson_in_play.tsx";
import { type LessonCardTest, LessonCardTestView, useLessonCardTest } from "./card_test.tsx";

const fieldIdOf = ({ id }: OcclusionFigure, label: number) => `${id}:review:${label}`;

/** Part of a page whose labels are covered. The student names them one after the other. */
export function ImageOcclusion({ slide, isActive }: { slide: LessonSlide; isActive: boolean }): ReactElement | null {
  const figure = slide.occlusionFigure;
  const { complete } = useCompletion(slide);
  const cardFields = (figure?.labels ?? []).map(({ label }, i) => ({
    id: fieldIdOf(figure!, i),
    question: translate("What is under the blue cover?"),
    answer: label,
  }));
  const test = useLessonCardTest({
    storageKey: `occlusion:${slide.blockId}`,
    data: { cardFields },
    startsAtOnce: true,
    onDone: complete,
  });
  if (!figure) return null;
  return (
    <>
      <CoveredFigure figure={figure} test={test} />
      <LessonCardTestView test={test} isActive={isActive} />
    </>
  );
}

function CoveredFigure({ figure, test }: { figure: OcclusionFigure; test: LessonCardTest }): ReactElement | null {
  const { pages } = useLessonInPlay();
  const [picture, setPicture] = useState<{ address: string; ratio: number }>();
  useEffect(() => {
    let isLatest = true;
    const load = async () => {
      const image = new Image();
      image.src = (await pages.pictureOf(figure.page, "page")) ?? "";
      await image.decode();
      if (isLatest) setPicture({ address: image.src, ratio: image.naturalWidth / image.naturalHeight });
    };
    // Without its page the questions make no sense, but the lesson goes on.
    load().catch(() => {});
    return () => {
      isLatest = false;
    };
  }, [pages, figure.page]);
  if (!picture) return null;
  const [left, top, width, height] = figure.crop;
  const percent = (part: number) => `${100 * part}%`;
  return (
    <div
      className="relative w-full overflow-hidden rounded-md border"
      style={{ aspectRatio: (picture.ratio * width) / height }}
    >
      <img
        src={picture.address}
        alt=""
        className="absolute max-w-none"
        style={{ width: percent(1 / width), left: percent(-left / width), top: percent(-top / height) }}
      />
      {figure.labels.map(({ label, rect: [x, y, w, h] }, i) => {
        const id = fieldIdOf(figure, i);
        if (test.resultsByFieldId[id]) return null;
        const isAsked = test.activeField?.id === id;
        return (
          <span
            key={`${label}${id}`}
            className={`absolute rounded-xs ${isAsked ? "bg-(--content-accent)" : "bg-(--border-strong)"}`}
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
