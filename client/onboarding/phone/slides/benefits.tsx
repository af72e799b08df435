/*
 * Renders two fixed lists for the onboarding slides: the benefits as large rows with a heading,
 * and the features as a row of small icons. Both map over a constant array and mix the colours of
 * an icon from its hue, with tint for the ground and the plain hue for the drawing. The texts stay
 * in English in the arrays and go through translate while rendering.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import {
  BarChartIcon,
  CalendarStarredIcon,
  ClockIcon,
  LayersIcon,
  NotesIcon,
  QuizQuestionmarkIcon,
  RecordLectureIcon,
  TextDocumentIcon,
  TrophyIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { type Hue, tint } from "../pictures/sketch_parts.tsx";
import { Picture } from "./slide_parts.tsx";

/**
 * A title is used three times: as the React key, as the alt of the picture and as the text given
 * to translate. Titles therefore have to be unique.
 */
const benefits: readonly { icon: Icon; hue: Hue; title: string }[] = [
  { icon: ClockIcon, hue: "blue", title: "Study less, and remember more" },
  { icon: CalendarStarredIcon, hue: "orange", title: "Be ready on the day of the exam" },
  { icon: BarChartIcon, hue: "green", title: "See what you know already" },
  { icon: TrophyIcon, hue: "yellow", title: "Keep it long after the exam" },
];

export function BenefitList(): ReactElement {
  return (
    <ul className="my-auto divide-y">
      {benefits.map(({ hue, icon: BenefitIcon, title }) => (
        <li key={title} className="flex items-center gap-5 py-3.5">
          <Picture alt={title}>
            <span
              className="grid h-[72px] w-[84px] place-items-center rounded-lg"
              style={{ background: tint(hue, 14), color: `var(--hue-${hue})` }}
            >
              <BenefitIcon size={36} />
            </span>
          </Picture>
          <h2 className="text-balance font-semibold text-lg leading-6">{translate(title)}</h2>
        </li>
      ))}
    </ul>
  );
}

/**
 * Here the React key is a field of its own, so a label can be reworded without changing the
 * identity of its item.
 */
const features: readonly { key: string; icon: Icon; hue: Hue; label: string }[] = [
  { key: "notes", icon: NotesIcon, hue: "blue", label: "Notes" },
  { key: "flashcards", icon: LayersIcon, hue: "purple", label: "Flashcards" },
  { key: "recordings", icon: RecordLectureIcon, hue: "red", label: "Recordings" },
  { key: "pdfs", icon: TextDocumentIcon, hue: "orange", label: "PDFs" },
  { key: "quizzes", icon: QuizQuestionmarkIcon, hue: "green", label: "Quizzes" },
];

/**
 * The row wraps, so on a narrow screen the last icons move to a second, centred line instead of
 * being squeezed.
 */
export function FeatureIconRow(): ReactElement {
  return (
    <ul className="flex flex-wrap justify-center gap-x-4 gap-y-3">
      {features.map(({ hue, icon: FeatureIcon, key, label }) => (
        <li key={key} className="flex flex-col items-center gap-1.5 font-medium text-sm zq-clr-content-secondary">
          <span
            className="grid size-8 place-items-center rounded-sm"
            style={{ background: tint(hue, 8), color: `var(--hue-${hue})` }}
          >
            <FeatureIcon size={18} />
          </span>
          {translate(label)}
        </li>
      ))}
    </ul>
  );
}
