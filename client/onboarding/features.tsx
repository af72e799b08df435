/*
 * Presents parts of the program in two forms: a row of tiles with labels, and a list that adds
 * descriptions. Both build their features while rendering, so that texts are translated then, and
 * both draw the icon through the same tile. The list also depends on the AI settings and on the
 * key binding for search, which decide what is shown.
 */
import type { ReactElement } from "react";
import { useKeyHint } from "#client/editor/keys/key_bindings.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures, isAiTutorEnabled } from "#client/settings/ai_features.ts";
import { keysToText } from "#client/ui/controls/key_hint.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  BookOpenTextIcon,
  ExplainAiTutorIcon,
  NotesIcon,
  QuizQuestionmarkIcon,
  SidebarFlashcardIcon,
  SidebarSearchIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";

/** What the first steps say of a part of the program. */
interface OnboardingFeature {
  icon: Icon;
  label: string;
  /**
   * Where it is missing or empty, the list shows the label alone.
   */
  description?: string;
  /** One of the theme's colours for pictures. */
  hue: "blue" | "green" | "orange" | "purple" | "red";
  /** Absent for what everybody has. */
  isEnabled?: boolean;
}

/** What becomes of a source, at a glance. */
export function FeatureTileRow(): ReactElement {
  // The labels are the keys of the list items, so two features must not share one.
  const features: readonly OnboardingFeature[] = [
    { icon: BookOpenTextIcon, label: translate("Summary"), hue: "blue" },
    { icon: SidebarFlashcardIcon, label: translate("Flashcards"), hue: "green" },
    { icon: QuizQuestionmarkIcon, label: translate("Quizzes"), hue: "orange" },
    { icon: ExplainAiTutorIcon, label: translate("Lessons"), hue: "purple" },
  ];
  return (
    <ul className="flex justify-center gap-6">
      {features.map((feature) => (
        <li key={feature.label} className="flex flex-col items-center gap-2 text-sm zq-clr-content-secondary">
          <FeatureTile {...feature} />
          {feature.label}
        </li>
      ))}
    </ul>
  );
}

/** Where to go on after the first steps. */
export function FeatureList(): ReactElement {
  const searchKeys = useKeyHint("OpenDocument");
  // Both settings are read inside the reactive function, so that a change in them can draw the
  // list again. Read outside it, they would be looked up only when something else causes a render.
  const { canLearn, hasTutor } = useReactive(
    () => ({ canLearn: enableAIFeatures(AiFeature.LearnPDF), hasTutor: isAiTutorEnabled() }),
    [],
    "onboardingFeatures",
  );
  // Entries that depend on a setting stay in the array and carry the answer in `isEnabled`; they
  // are dropped further down. Search is listed even without a key binding, but then has no
  // description, as the sentence would have no keys to name.
  const features: readonly OnboardingFeature[] = [
    {
      icon: NotesIcon,
      label: translate("Write"),
      description: translate("Lines below lines, and links between them"),
      hue: "blue",
    },
    {
      icon: SidebarFlashcardIcon,
      label: translate("Practice"),
      description: translate("Any line becomes a flashcard, and comes back in time"),
      hue: "green",
    },
    {
      icon: BookOpenTextIcon,
      label: translate("Learn from a text"),
      description: translate("A PDF becomes summaries, cards, quizzes and lessons"),
      hue: "orange",
      isEnabled: canLearn,
    },
    {
      icon: ExplainAiTutorIcon,
      label: translate("Ask Zibby"),
      description: translate("About whatever is on your screen"),
      hue: "purple",
      isEnabled: hasTutor,
    },
    {
      icon: SidebarSearchIcon,
      label: translate("Find it again"),
      description: searchKeys && translate("{{keys}} finds every line", { keys: keysToText(searchKeys) }),
      hue: "red",
    },
  ];
  // Compared with `false` on purpose: "Write" leaves `isEnabled` undefined and must stay, which a
  // plain truth test would prevent.
  return (
    <ul className="flex w-[400px] max-w-full flex-col gap-4 text-start">
      {features
        .filter(({ isEnabled }) => isEnabled !== false)
        .map((feature) => (
          <li key={feature.label} className="flex items-center gap-3.5">
            <FeatureTile {...feature} />
            <span>
              <span className="block font-medium text-md">{feature.label}</span>
              {feature.description && (
                <span className="block text-ui zq-clr-content-secondary">{feature.description}</span>
              )}
            </span>
          </li>
        ))}
    </ul>
  );
}

/**
 * Receives the whole feature by spreading but uses just the hue and the icon. The icon is renamed
 * to `Picture` because JSX takes a lower-case name for an HTML element.
 */
function FeatureTile({ hue, icon: Picture }: OnboardingFeature): ReactElement {
  // For "blue" this is `var(--hue-blue)`, so the theme has to define a variable for each hue in
  // the union.
  const colour = `var(--hue-${hue})`;
  return (
    <span
      className="grid size-8 shrink-0 place-items-center rounded-md"
      style={{ color: colour, background: `color-mix(in srgb, ${colour} 8%, transparent)` }}
    >
      <Picture size={16} />
    </span>
  );
}
