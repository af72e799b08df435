import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { learningPlace, summaryWindow } from "../../needs.ts";
import { buildWholeScopeSection, learnPdfPageGetSectionsInOrder } from "../state/plan_sections.ts";
import { learnSummaryPageStoreData } from "./summary_data.ts";
import { paneOfSummary } from "./summary_keys.ts";

/** The quiz to which the reader goes on from the summary. */
export interface AfterReadAction {
  documentZibId: string;
  cardIds?: readonly string[];
}

const actionsByPane = new Map<string, { summaryId: string; action: AfterReadAction }>();

/** Shows the summary of a section in the pane in use. Answers the summary's key. */
export function navigateToLearnSummary(
  source: ZibObject,
  section: LearnPdfSection,
  {
    focusedTopics = [],
    afterReadAction,
  }: { focusedTopics?: readonly string[]; afterReadAction?: AfterReadAction } = {},
): string {
  const summaryId = learnSummaryPageStoreData(source._id, { section, focusedTopics });
  const paneId = summaryWindow().open(source, paneOfSummary(summaryId).slug);
  if (paneId) actionsByPane.delete(paneId);
  if (paneId && afterReadAction) actionsByPane.set(paneId, { summaryId, action: afterReadAction });
  return summaryId;
}

/** It goes with the window: who loads the page anew has come to read, not for the quiz. */
export function afterReadActionOf(paneId: string, summaryId: string): AfterReadAction | undefined {
  const found = actionsByPane.get(paneId);
  return found?.summaryId === summaryId ? found.action : undefined;
}

/** All sections as one text. A source without a plan gets one first. */
export async function openSummaryOfWholeSource(source: ZibObject): Promise<void> {
  const sections = (await learnPdfPageGetSectionsInOrder(source._id)) ?? [];
  const whole = buildWholeScopeSection("all", sections, []);
  if (!whole) return learningPlace().open(source._id);
  const { areSectionsEnough } = await import("../pipeline/analyze_rest.tsx");
  if (await areSectionsEnough(source)) navigateToLearnSummary(source, whole);
}
