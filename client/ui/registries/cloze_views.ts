/** How somebody prefers to see each cloze of a note, by the id of the cloze. */
export type ClozePreferredViews = Record<string, unknown>;

export function clozeViewKey(card: { clozeId: string | number }): string {
  return String(card.clozeId);
}

/** Leaves out the clozes that are gone. */
export function pruneClozePreferredViews({
  clozePreferredViews,
  validClozeIds,
}: {
  clozePreferredViews: ClozePreferredViews;
  validClozeIds: ReadonlySet<string>;
}): { clozePreferredViews: ClozePreferredViews; didChange: boolean } {
  const entries = Object.entries(clozePreferredViews);
  const kept = entries.filter(([id]) => validClozeIds.has(id));
  return { clozePreferredViews: Object.fromEntries(kept), didChange: kept.length < entries.length };
}
