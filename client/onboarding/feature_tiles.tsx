/*
 * Draws a centred row of five tiles, one for each listed part of the program, with a tinted icon
 * above a translated label. The list is built at each render and mapped straight to list items.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import {
  ExplainAiTutorIcon,
  NotesIcon,
  QuizQuestionmarkIcon,
  SidebarFlashcardIcon,
  SidebarSearchIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";

interface Feature {
  icon: Icon;
  label: string;
  /** One of the theme's colours for pictures. */
  hue: "blue" | "green" | "orange" | "purple" | "red";
}

/**
 * A function and not a constant, so `translate` runs when the row is drawn and not when the module
 * loads. The labels also serve as React keys and must differ from each other.
 */
const features = (): readonly Feature[] => [
  { icon: NotesIcon, label: translate("Notes"), hue: "blue" },
  { icon: SidebarFlashcardIcon, label: translate("Flashcards"), hue: "green" },
  { icon: QuizQuestionmarkIcon, label: translate("Quizzes"), hue: "orange" },
  { icon: ExplainAiTutorIcon, label: translate("Tutor"), hue: "purple" },
  { icon: SidebarSearchIcon, label: translate("Search"), hue: "red" },
];

/** What there is to find, at a glance. */
export function FeatureTileRow(): ReactElement {
  // Icon and background share one hue variable; the background mixes 8% of it with transparency.
  return (
    <ul className="flex justify-center gap-6">
      {features().map(({ hue, icon: Picture, label }) => (
        <li key={label} className="flex flex-col items-center gap-2 text-sm zq-clr-content-secondary">
          <span
            className="grid size-8 place-items-center rounded-md"
            style={{ color: `var(--hue-${hue})`, background: `color-mix(in srgb, var(--hue-${hue}) 8%, transparent)` }}
          >
            <Picture size={16} />
          </span>
          {label}
        </li>
      ))}
    </ul>
  );
}
