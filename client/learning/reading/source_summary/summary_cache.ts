import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { murmurHash3 } from "#client/runtime/values/murmur_hash.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";

/* The summary of a whole source is kept on it: it is on all devices, and there without a server. */

const { ALREADY_GENERATED_SUMMARY, SUMMARY_CONTENT, SUMMARY_GENERATION_DATE, SUMMARY_HASH, SUMMARY_LANGUAGE } =
  ZibFieldKeys;

/** In place of a summary: the model has found nothing to summarise. */
export const UNSUMMARIZABLE = "NONE";

export interface CachedSourceSummary {
  summary: string;
  language: string;
  /** When it was made. */
  timestamp: number;
  /** Names the text that it was made of. */
  summaryHash: string;
}

export function getCachedSourceSummary(source: ZibObject): CachedSourceSummary | null {
  const {
    [SUMMARY_CONTENT]: summary,
    [SUMMARY_GENERATION_DATE]: timestamp,
    [SUMMARY_HASH]: summaryHash,
    [SUMMARY_LANGUAGE]: language,
  } = source;
  if (!summary) return null;
  if (timestamp && summaryHash && language) return { summary, timestamp, summaryHash, language };
  const missing = Object.entries({ timestamp, summaryHash, language }).flatMap(([name, value]) => (value ? [] : name));
  // Not the text itself: it is the user's.
  reportErrorToSentry("Cached summary was retrieved, but was missing fields. Ignoring cache.", {
    extra: { zibId: source._id, missing },
  });
  return null;
}

/** Answers the hash under which it is kept. */
export async function storeSourceSummaryCache(
  source: ZibObject,
  { hashedText, summary, language }: { hashedText: string; summary: string; language: string },
): Promise<string> {
  const hash = String(murmurHash3(hashedText));
  const made = { [SUMMARY_CONTENT]: summary, [SUMMARY_LANGUAGE]: language, [SUMMARY_HASH]: hash };
  const marks = { [SUMMARY_GENERATION_DATE]: currentTimeMs(), [ALREADY_GENERATED_SUMMARY]: true };
  await source.update({ ...made, ...marks }, { dontAddToUndoRedo: true });
  return hash;
}

/** So that it is written anew. */
export async function forgetSourceSummary(source: ZibObject): Promise<void> {
  const nothing = { [SUMMARY_CONTENT]: null, [SUMMARY_LANGUAGE]: null, [SUMMARY_HASH]: null };
  await source.update({ ...nothing, [SUMMARY_GENERATION_DATE]: null }, { dontAddToUndoRedo: true });
}
