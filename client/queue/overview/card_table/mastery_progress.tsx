/*
 * Shows how a set of cards spreads over the mastery levels, as a coloured bar with a legend below.
 * Both are drawn from one filtered array, so they agree on which levels appear and in which order.
 * The counts come from the caller, keyed by level, and the component keeps no state.
 */
import type { ReactElement } from "react";
import { masteryLevelNames } from "#client/cards/card/mastery_names.ts";
import { MasteryLevelKind } from "#client/records/card_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import {
  MasteryLearningIcon,
  MasteryMasteredIcon,
  MasteryMatureIcon,
  MasteryNeedToLearnIcon,
  MasteryNewIcon,
  MasteryStaleIcon,
  MasteryYoungIcon,
} from "#client/ui/icons/icons.ts";

/** The best known come first. */
const looks = [
  [MasteryLevelKind.Retaining, MasteryMasteredIcon, "bg-(--hue-yellow)"],
  [MasteryLevelKind.Solidifying, MasteryMatureIcon, "bg-(--hue-green)"],
  [MasteryLevelKind.Growing, MasteryYoungIcon, "bg-(--hue-green)/55"],
  [MasteryLevelKind.Acquiring, MasteryLearningIcon, "bg-(--hue-blue)"],
  [MasteryLevelKind.Stale, MasteryStaleIcon, "bg-(--hue-orange)"],
  [MasteryLevelKind.New, MasteryNewIcon, "bg-(--hue-purple)"],
  [MasteryLevelKind.NotYetLearned, MasteryNeedToLearnIcon, "bg-(--hue-gray)"],
] as const;

/** How well cards are known: how many of them are at which level. */
export function MasteryProgress({ counts }: { counts: Record<string, number> }): ReactElement | null {
  const names = masteryLevelNames();
  // A level that is absent from the counts is treated as 0, and returning an empty array makes
  // flatMap drop it. So neither a sliver of the bar nor a legend entry appears for a level without
  // cards.
  const levels = looks.flatMap(([level, LevelIcon, color]) => {
    const count = counts[level] ?? 0;
    return count > 0 ? { level, LevelIcon, color, count } : [];
  });
  // Without any cards there is no section at all, not an empty bar.
  if (levels.length === 0) return null;
  return (
    <section aria-label={translate("Mastery")}>
      <div className="mt-3 flex h-2 gap-0.5 overflow-hidden rounded-full" aria-hidden>
        {levels.map(({ color, count, level }) => (
          <span key={level} className={`min-w-1 ${color}`} style={{ flexGrow: count }} />
        ))}
      </div>
      <ul className="mt-3 flex flex-wrap gap-x-5 gap-y-1.5 text-sm zq-clr-content-secondary">
        {levels.map(({ LevelIcon, count, level }) => (
          <li key={level} className="flex items-center gap-1.5">
            <LevelIcon size={16} />
            {names[level]}{" "}
            <span className="tabular-nums zq-clr-content-primary">{translate("{{count, number}}", { count })}</span>
          </li>
        ))}
      </ul>
    </section>
  );
}
