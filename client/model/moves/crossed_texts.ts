import type { RichText } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { ChangeSet, TakenChanges } from "#client/storage/documents/made_changes.ts";
import { holdsAddedWords, mergeTexts } from "../rich_text/merged_texts.ts";

/** So long a window may write on without having heard of what another one has written. */
const UNHEARD_MS = 1500;

/** A text in which somebody is writing now. */
interface FreshText {
  before: RichText;
  /** What each window has written last. */
  byWindow: Map<string, RichText>;
  forgetting?: ReturnType<typeof setTimeout>;
}

/** By the id of the Zib and the field. */
const freshTexts = new Map<string, FreshText>();
const settled = new WeakSet<TakenChanges>();

/** Two windows write in one text at the same moment: whoever comes later takes the words of the other one along. */
export function settleCrossedTexts(taken: TakenChanges): { _id: string; set: ChangeSet }[] {
  if (settled.has(taken)) return [];
  settled.add(taken);
  return taken.changed.flatMap(({ _id, set }) => {
    const merged: ChangeSet = {};
    for (const field of [ZibFieldKeys.KEY, ZibFieldKeys.VALUE]) {
      if (!Array.isArray(set[field])) continue;
      const written: RichText = set[field];
      const now = (taken.before.get(_id)?.[field] ?? []) as RichText;
      const fresh = freshTextOf(`${_id}.${field}`, now);
      const known = fresh.byWindow.get(taken.clientId) ?? fresh.before;
      if (!holdsAddedWords(written, known, now)) merged[field] = mergeTexts(known, written, now);
      fresh.byWindow.set(taken.clientId, written);
    }
    return Object.keys(merged).length > 0 ? { _id, set: merged } : [];
  });
}

function freshTextOf(place: string, now: RichText): FreshText {
  const fresh: FreshText = freshTexts.get(place) ?? { before: now, byWindow: new Map() };
  freshTexts.set(place, fresh);
  clearTimeout(fresh.forgetting);
  fresh.forgetting = setTimeout(() => freshTexts.delete(place), UNHEARD_MS);
  return fresh;
}
