import { takesNoNotes } from "#client/model/documents/sources.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";

/** The documents with the notes on a source: those that name it, and itself when it holds notes or nothing else does. */
async function getLinkedDocumentsOfLearningPage(source: ZibObject): Promise<ZibObject[]> {
  const naming = (await source.documentsThisIsASourceOfAsync()).filter((document) => !takesNoNotes(document));
  const holdsNotes = (await source.childrenZibAsync()).some(
    (child) =>
      !child[ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR] &&
      // Cards that AI has made are no notes: those would all go below the file from then on.
      !child.hasPowerup(BuiltInPowerupCode.AIGeneratedFlashcardSection) &&
      (!child.isTextEmpty() || child.isTaggedAsDocument()),
  );
  return holdsNotes || naming.length === 0 ? [source, ...naming] : naming;
}

/** New notes on a source go to the document that has notes on it already, not below the file. */
export async function resolveLearningSourceFileParent<Place extends { parentZib: ZibObject }>(
  place: Place,
): Promise<Place> {
  if (!place.parentZib.isLearningSourceFile()) return place;
  const [parentZib = place.parentZib] = await getLinkedDocumentsOfLearningPage(place.parentZib);
  return { ...place, parentZib };
}
