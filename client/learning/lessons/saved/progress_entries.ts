import type { AddedLessonSlide, LessonProgress, LessonProgressEntry } from "#client/records/lessons/lesson_zib.ts";
import { murmurHash3 } from "#client/runtime/values/murmur_hash.ts";

/*
 * Progress is stored fact by fact: a slide that is done, one that was skipped, the present place. So two windows or devices write
 * different entries, and neither loses what the other has done.
 */

export type ProgressEntries = Readonly<Record<string, LessonProgressEntry | undefined>>;

/** By this the entries of a lesson are told from those of the one that it took the place of. */
export const tagOfGeneration = (generationId: string): string => generationId.slice(0, 8);

export function readProgress(entries: ProgressEntries, generationId: string): LessonProgress {
  const tag = tagOfGeneration(generationId);
  const facts = Object.entries(entries).flatMap(([id, entry]) => {
    const value = entry?.g === tag && typeof entry.v === "string" ? parseFact(entry.v) : undefined;
    return value === undefined ? [] : [{ kind: id.split("-", 1)[0], value }];
  });
  const all = (kind: string) => facts.filter((fact) => fact.kind === kind).map(({ value }) => value);
  const [position] = all("position");
  return {
    ended: all("ended").length > 0,
    completedSlideKeys: all("done") as string[],
    skippedSlideIds: all("skipped") as string[],
    addedSlides: all("added") as AddedLessonSlide[],
    ...(typeof position === "string" && { position: { slideId: position } }),
    makeCardsByIdeaId: Object.fromEntries(all("cards") as [string, boolean][]),
    activityByKey: Object.fromEntries(all("activity") as [string, unknown][]),
  };
}

/** What has to be written to come from one to the other. */
export function progressChanges(
  before: LessonProgress,
  after: LessonProgress,
  generationId: string,
): Record<string, LessonProgressEntry> {
  const [old, next] = [toFacts(before), toFacts(after)];
  const ids = new Set([...old.keys(), ...next.keys()]);
  const changed = [...ids].filter((id) => old.get(id) !== next.get(id));
  const g = tagOfGeneration(generationId);
  return Object.fromEntries(changed.map((id) => [id, { v: next.get(id) ?? null, g }]));
}

function toFacts(progress: LessonProgress): Map<string, string> {
  const named = (kind: string, name: string, value: unknown): [string, string] => [
    `${kind}-${murmurHash3(name).toString(36)}`,
    JSON.stringify(value),
  ];
  return new Map([
    ...(progress.ended ? [["ended", "true"] as const] : []),
    ...(progress.position ? [["position", JSON.stringify(progress.position.slideId)] as const] : []),
    ...progress.completedSlideKeys.map((key) => named("done", key, key)),
    ...progress.skippedSlideIds.map((key) => named("skipped", key, key)),
    ...progress.addedSlides.map((slide) => named("added", slide.id, slide)),
    ...Object.entries(progress.makeCardsByIdeaId).map((entry) => named("cards", entry[0], entry)),
    ...Object.entries(progress.activityByKey).map((entry) => named("activity", entry[0], entry)),
  ]);
}

function parseFact(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch {
    return undefined;
  }
}
