import { askGraph } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { type AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";

const { AIPracticeExam, SuperPrivate } = BuiltInPowerupCode;

/**
 * The notes from which what is sent comes: texts, pictures, files or sound. It can't be left empty by mistake. "no note" is for what
 * comes from none, such as words that were just typed into a dialog.
 */
export type AboutNotes = readonly [ZibObject, ...ZibObject[]] | "no note";

/** Before something is sent: without the graph, nobody knows what stands below something private. */
export const untilPrivacyIsKnown = async (about: AboutNotes): Promise<void> =>
  void (about !== "no note" && (await about[0].getTinyGraphAsync()));

/** Whether a feature may be offered for these notes. Reactive in the switches. */
export function mayUseAi(zibs: readonly ZibObject[], feature?: AiFeature): boolean {
  return enableAIFeatures(feature) && !isAnyPrivate(zibs);
}

/** What stands below a private note is given to no model, nor is a quiz on it: its questions say what stands there. */
export function isAnyPrivate(zibs: readonly ZibObject[] | "no note"): boolean {
  if (zibs === "no note") return false;
  return Tracker.nonreactive(() => zibs.some((zib) => zib.getHasAncestorWithPrivatePowerup() || isOnPrivateNotes(zib)));
}

export const privateNotesRefusal = (): string => translate("Private notes are not given to AI.");

const isOnPrivateNotes = (quiz: ZibObject) =>
  quiz.hasPowerup(AIPracticeExam) &&
  askGraph(quiz, false, (graph, id) => graph.anySourceIsBelowPowerup(id, SuperPrivate));
