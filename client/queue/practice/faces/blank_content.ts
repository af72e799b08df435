import { translate } from "#client/runtime/translate.ts";

/** What stands in the place of an answer that is not shown yet. */

export const recallPlaceholderVariants = [
  "current",
  "neutral",
  "outlined",
  "blankSlot",
  "questionMark",
  "shortLabel",
] as const;
export type RecallPlaceholderVariant = (typeof recallPlaceholderVariants)[number];

export interface Blank {
  hint?: string;
  /** How many lines it stands for. Nothing for an answer that is one text. */
  numListItemsRemaining?: number;
  /** The redesigned content says in words what is wanted: all lines, or one. */
  showRecallBulletsBadge?: boolean;
  showBeautifulListCardRecallPlaceholder?: boolean;
}

export type BlankForm = "lineChip" | "bulletsChip" | "hintAndCount" | "count" | "hint" | "bare";

/** A hint goes before every chip. */
export function blankFormOf(blank: Blank): BlankForm {
  const {
    hint,
    numListItemsRemaining: remaining,
    showBeautifulListCardRecallPlaceholder,
    showRecallBulletsBadge,
  } = blank;
  if (hint) return remaining ? "hintAndCount" : "hint";
  if (remaining === undefined) return "bare";
  if (showBeautifulListCardRecallPlaceholder || (showRecallBulletsBadge && remaining === 0)) return "lineChip";
  if (showRecallBulletsBadge) return "bulletsChip";
  return remaining > 0 ? "count" : "bare";
}

export interface RecallChipProps {
  bulletCount?: number;
  recallTarget?: "line";
}

export function recallChipText(
  variant: RecallPlaceholderVariant,
  { bulletCount, recallTarget }: RecallChipProps,
): string {
  const count = bulletCount ?? 1;
  if (variant === "blankSlot") return "\u200B";
  if (variant === "outlined" || variant === "questionMark") {
    return count === 1 ? "?" : translate("? ×{{count, number}}", { count });
  }
  if (variant === "shortLabel")
    return count === 1 ? translate("Recall") : translate("Recall ×{{count, number}}", { count });
  if (count !== 1) return translate("Recall {{count, number}} bullets", { count });
  if (bulletCount === 1) return translate("Recall 1 bullet");
  return recallTarget === "line" ? translate("Recall this line") : translate("Recall the Answer");
}
