import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { LearnPdfSection, LearnPdfState } from "#client/records/learning_source.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";

const { IS_NOT_SHOWN_IN_EDITOR, LEARN_PDF_RESULT, SOURCE_SENTENCE } = ZibFieldKeys;

/** `all`: below typed notes. Those that their plan doesn't know yet, wherever they stand. What AI has made of them is none. */
export function linesAddedSincePlan(
  all: readonly ZibObject[],
  { generatedAt }: Pick<LearnPdfState, "generatedAt">,
  sections: readonly LearnPdfSection[],
): ZibObject[] {
  const byId = new Map(all.map((zib) => [zib._id, zib]));
  const planned = new Set(sections.flatMap(({ sourceZibIds = [] }) => sourceZibIds));
  const isOwn = (zib: ZibObject | undefined): boolean =>
    !zib ||
    (!zib[IS_NOT_SHOWN_IN_EDITOR] &&
      !zib[LEARN_PDF_RESULT] &&
      // Of cards that were saved before such lines were marked.
      !zib[SOURCE_SENTENCE] &&
      !zib.hasPowerup(BuiltInPowerupCode.AIGeneratedFlashcardSection) &&
      isOwn(byId.get(zib.parent ?? "")));
  return all.filter(
    (zib) =>
      (zib.createdAt ?? 0) > (generatedAt ?? Number.POSITIVE_INFINITY) &&
      !planned.has(zib._id) &&
      !zib.isTextEmpty() &&
      isOwn(zib),
  );
}
