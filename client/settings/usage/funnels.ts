import { LazyKeyedMap } from "#client/runtime/values/lazy_keyed_map.ts";

/* For the administration's views: which counted events make up a way through a feature, and on which day they fall. */

interface FunnelStep {
  event: string;
  color: "blue" | "purple" | "green";
  name: string;
  /** They count as this step too. */
  furtherEvents?: readonly string[];
}

const steps: readonly FunnelStep[] = [
  {
    event: "InteractiveLearnMobileLearnTabOpened",
    color: "blue",
    name: "Interactive Learn: Opened Learn Tab",
    furtherEvents: [
      "InteractiveLearnMobileSummaryTabOpened",
      "InteractiveLearnMobileSourceTabOpened",
      "InteractiveLearnMobileFlashcardsTabOpened",
      "InteractiveLearnMobileQuizTabOpened",
    ],
  },
  { event: "InteractiveLearnMobileLearningPathSectionOpened", color: "blue", name: "Opened Learning Path Section" },
  { event: "InteractiveLearnMobileLessonOpened", color: "purple", name: "Opened Interactive Lesson" },
  { event: "InteractiveLearnMobileLessonSlidesGenerated", color: "purple", name: "Generated Lesson Slides" },
  { event: "InteractiveLearnMobileSectionCompleted", color: "green", name: "Completed Interactive Learn Section" },
];

export const mobileInteractiveLearnFunnel = {
  type: "user_funnel",
  skippedEvent: steps[0].event,
  completedEvent: steps.at(-1)!.event,
  steps,
};

/** Everybody who looks at a funnel sees the same days. */
const FUNNEL_TIME_ZONE = "America/New_York";

const PARTS = ["year", "month", "day", "hour", "minute", "second"] as const;
export type DateParts = Record<(typeof PARTS)[number], number>;

const formatsByZone = new LazyKeyedMap<string, Intl.DateTimeFormat>((timeZone) => {
  const asNumbers = Object.fromEntries(PARTS.map((part) => [part, "numeric"]));
  return new Intl.DateTimeFormat("en-US", { ...asNumbers, hourCycle: "h23", timeZone });
});

/** As a clock there shows it. Months count from 1. */
function formatDateParts(time: Date | number, timeZone = FUNNEL_TIME_ZONE): DateParts {
  const written = formatsByZone.get(timeZone).formatToParts(time);
  const read = (part: string) => {
    const text = written.find(({ type }) => type === part)?.value;
    if (!text) throw new Error(`Missing ${part} when formatting date`);
    return [part, Number(text)];
  };
  return Object.fromEntries(PARTS.map(read));
}

/** The moment at which that day begins there. */
export function parseZonedDate(text: string, timeZone = FUNNEL_TIME_ZONE): Date {
  const match = /^(\d\d)-(\d\d)-(\d{4})$/.exec(text);
  if (!match) throw new Error(`Invalid date string (expected MM-DD-YYYY): ${text}`);
  const midnight = Date.UTC(Number(match[3]), Number(match[1]) - 1, Number(match[2]));
  const corrected = (guess: number) => {
    const { year, month, day, hour, minute, second } = formatDateParts(guess, timeZone);
    return guess + midnight - Date.UTC(year, month - 1, day, hour, minute, second);
  };
  // The first guess may lie on the other side of a change of the clocks.
  return new Date(corrected(corrected(midnight)));
}
