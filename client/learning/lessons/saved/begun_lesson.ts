import { learnPdfPageGetSectionById } from "#client/learning/state/sections.ts";
import { getTinyGraphAsync } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { openLessonSection } from "../open_lesson.ts";
import { LESSON_STATS, readLessonStats } from "../player/session_stats.ts";
import { readProgress } from "./progress_entries.ts";

const {
  INTERACTIVE_LEARN_LESSON_CONTENT: CONTENT,
  INTERACTIVE_LEARN_LESSON_PROGRESS: PROGRESS,
  INTERACTIVE_LEARN_LESSON_SOURCE: SOURCE,
} = ZibFieldKeys;

/** Of the lessons that were left in the middle, the last one. */
export async function findBegunLesson(): Promise<{ title: string; open(): void } | undefined> {
  const graph = await getTinyGraphAsync(currentKnowledgeBaseId());
  const notes: ZibObject[] = await graph.getZibTaggedWithPowerupAsync(BuiltInPowerupCode.InteractiveLearnSectionLesson);
  const begun = notes
    .map((note) => ({ note, at: readLessonStats(note[PROGRESS]?.[LESSON_STATS]?.v ?? undefined).lastActiveAt }))
    .filter(({ note, at }) => at !== undefined && !hasEnded(note))
    .sort((one, other) => other.at! - one.at!);
  for (const { note } of begun) {
    const source = await note.parentZibAsync();
    const section = source && (await learnPdfPageGetSectionById(source._id, note[SOURCE]?.sectionId ?? ""));
    // The plan may have been made anew since.
    if (section) return { title: section.title, open: () => void openLessonSection(source, section) };
  }
  return undefined;
}

function hasEnded(note: ZibObject): boolean {
  const generationId = note[CONTENT]?.generationId ?? note[SOURCE]?.activeGenerationId;
  return generationId !== undefined && readProgress(note[PROGRESS] ?? {}, generationId).ended;
}
