import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { LearnPdfSection, LearnPdfState } from "#client/records/learning_source.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";

const { IS_NOT_SHOWN_IN_EDITOR, LEARN_PDF_RESULT, SOURCE_SENTENCE } = ZibFieldKeys;

/**
 * What stands below typed notes, for their plan to know later which lines have come, also from elsewhere: the ends of ids, which are
 * random. Also what is never sent.
 */
export const linesKnownToPlan = (all: readonly ZibObject[]): string =>
  all.flatMap((zib) => (zib.isTextEmpty() ? [] : endOfId(zib))).join(" ");

const endOfId = ({ _id }: ZibObject) => _id.slice(-4);

/** `all`: below typed notes. Those that their plan doesn't know yet, wherever they stand. What AI has made of them is none. */
export function linesAddedSincePlan(
  all: readonly ZibObject[],
  { generatedAt, sourceDocumentLastGenerationState: state }: Partial<LearnPdfState>,
  sections: readonly LearnPdfSection[],
): ZibObject[] {
  const byId = new Map(all.map((zib) => [zib._id, zib]));
  const planned = new Set(sections.flatMap(({ sourceZibIds = [] }) => sourceZibIds));
  const known = typeof state?.knownLines === "string" ? new Set(state.knownLines.split(" ")) : undefined;
  const isNew = (zib: ZibObject) =>
    // Older plans have no list.
    known ? !known.has(endOfId(zib)) : (zib.createdAt ?? 0) > (generatedAt ?? Number.POSITIVE_INFINITY);
  const isOwn = (zib: ZibObject | undefined): boolean =>
    !zib ||
    (!zib[IS_NOT_SHOWN_IN_EDITOR] &&
      !zib[LEARN_PDF_RESULT] &&
      // Of cards that were saved before such lines were marked.
      !zib[SOURCE_SENTENCE] &&
      !zib.hasPowerup(BuiltInPowerupCode.AIGeneratedFlashcardSection) &&
      isOwn(byId.get(zib.parent ?? "")));
  return all.filter((zib) => isNew(zib) && !planned.has(zib._id) && !zib.isTextEmpty() && isOwn(zib));
}
