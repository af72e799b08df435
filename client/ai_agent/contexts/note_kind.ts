/*
 * Finds out what kind of text a document holds, asking the model only when cheaper checks do not
 * settle it. The outline is stripped to its bare words and hashed; while the hash stays the same,
 * the kind kept for that document is returned. Otherwise `kindOf` goes from the cheapest check to
 * the AI call, whose probabilities become one kind or none.
 */
import { runAIDecisionCallAsync } from "#client/ai_calls/calls/decisions.ts";
import { readSharedOutline } from "#client/editor/note_views/shared_notes.ts";
import { findSharedNote, sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { murmurHash3 } from "#client/runtime/values/murmur_hash.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";

/** "empty", "study_notes", or another one that the backend knows. */
export type NoteKind = string | undefined;

const SHORTEST_TEXT = 40;
const LONGEST_TEXT = 1500;
const LONGEST_TITLE = 300;
const SUREST_DOUBT = 0.6;
const MOST_LINES = 200;

/** By document, for as long as its text stays. */
const known = new Map<string, { hash: number; kind: NoteKind }>();

/** What somebody writes in a document: what the tutor proposes goes by it. */
export async function findNoteKind(documentId: string): Promise<NoteKind> {
  const document = await findSharedNote(documentId);
  if (!document) return undefined;
  const { text: outline } = await readSharedOutline(document, MOST_LINES);
  const lines = outline.split("\n").slice(1);
  // A line such as "- Cells <ZibId>x</ZibId>" comes down to "Cells"; lines left empty are dropped.
  const text = lines
    .map((line) => line.replace(/<ZibId>[^<]*<\/ZibId>|^[\s-]+/g, "").trim())
    .filter(Boolean)
    .join("\n");
  const hash = murmurHash3(text);
  const before = known.get(documentId);
  // A kept kind of undefined counts as an answer too, so the entry is tested and not its kind.
  if (before?.hash === hash) return before.kind;
  try {
    const kind = await kindOf(document, text);
    known.set(documentId, { hash, kind });
    return kind;
  } catch (error) {
    // Nothing is kept after a failure, so the next call tries again.
    console.warn("note_kind failed", error);
    return undefined;
  }
}

async function kindOf(document: ZibObject, text: string): Promise<NoteKind> {
  if (text === "") return "empty";
  if (text.length < SHORTEST_TEXT) return undefined;
  // Beyond this check there are no cards, hence the flashcardCount of 0 below.
  if ((await document.allCramItemsCount({ onlyDueCards: false, includeNeedToLearnCards: true })) > 0)
    return "study_notes";
  if (!enableAIFeatures(AiFeature.AiTutor)) return undefined;
  const { answers } = await runAIDecisionCallAsync({
    promptName: "note_kind",
    feature: AiFeature.AiTutor,
    about: [document],
    args: {
      title: sharedName(document).trim().slice(0, LONGEST_TITLE),
      text: text.slice(0, LONGEST_TEXT),
      flashcardCount: 0,
      isDailyDocument: document.hasPowerup(BuiltInPowerupCode.DailyDocument),
    },
  });
  return mostLikelyKind(answers.kind?.probabilities);
}

/**
 * With 0.7 for "study_notes" and 0.3 for "unclear" it gives "study_notes"; with 0.5 for each, or
 * with no probabilities, undefined.
 */
export function mostLikelyKind(probabilities: Readonly<Record<string, number>> = {}): NoteKind {
  const [kind, probability] = Object.entries(probabilities).reduce(
    (best, each) => (each[1] > best[1] ? each : best),
    ["unclear", 0],
  );
  return kind !== "unclear" && probability >= SUREST_DOUBT ? kind : undefined;
}
