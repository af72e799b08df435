import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { translate } from "#client/runtime/translate.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { NotesPort } from "../notes/notes_port.ts";
import { type EditorTreeNode, isFound } from "../tree/editor_tree_node.ts";

/** What is pasted among lines that were found lives where those do: here it is gone with the next look. */
export async function tellWhereAdded(zibId: string, target: EditorTreeNode, notes: NotesPort): Promise<void> {
  const collection = getZibCollection(notes.knowledgeBaseId);
  // An ordinary portal keeps what is put into it. Those around references are no notes.
  if (!isFound(target, notes) && (await collection.findOneAsync(target.portalId))) return;
  const zib = await collection.findOneAsync(zibId);
  const path = (await zib?.getAncestorsAsync()) ?? [];
  const document = path.findLast((above) => above.isTaggedAsDocument());
  if (!zib || !document) return;
  toast.info(translate("Added to “{{name}}”.", { name: titleOrUntitled(document) }), {
    id: "addedElsewhere",
    action: { label: translate("Show"), run: () => void zib.goToZib() },
  });
}
