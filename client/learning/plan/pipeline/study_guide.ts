import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { changeSection, learnPdfPageGetSectionsInOrder } from "../state/plan_sections.ts";
import { ensureLearnPdfSectionKeyTopics } from "./key_topics.ts";

/** There is something that could be written anew. */
export const isLearnPdfSectionRegenerable = ({ keyTopics, promptPipelineCache }: LearnPdfSection): boolean =>
  keyTopics !== undefined || !!promptPipelineCache?.sourceSummaryInput?.trim();

export interface RegeneratedGuides {
  regenerated: number;
  /** They have no content yet, and get it when they are opened. */
  skipped: number;
  failedSectionTitles: string[];
}

/**
 * Key topics are written anew at once. A summary is stored nowhere: it is marked, and the next reader gets one that the backend has
 * not kept.
 */
export async function regenerateLearnPdfStudyGuides(source: ZibObject): Promise<RegeneratedGuides> {
  const result: RegeneratedGuides = { regenerated: 0, skipped: 0, failedSectionTitles: [] };
  for (const section of (await learnPdfPageGetSectionsInOrder(source._id)) ?? []) {
    if (!isLearnPdfSectionRegenerable(section)) {
      result.skipped++;
      continue;
    }
    try {
      await ensureLearnPdfSectionKeyTopics(source, section.sectionId, { forceRegenerate: true });
      await changeSection(source._id, section.sectionId, (old) => ({
        ...old,
        summaryNeedsRefreshCompact: true,
        summaryNeedsRefreshDetailed: true,
      }));
      result.regenerated++;
    } catch {
      result.failedSectionTitles.push(section.title);
    }
  }
  return result;
}
