import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { FocusContext } from "#client/records/focus_id.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { surroundingWindow } from "../needs.ts";
import { FocusManager } from "./focus_manager.ts";

/** Puts the caret into an empty first line of a document in the pane that was used last. One that is there will do. */
export async function createFirstChildAndFocus(zib: ZibObject): Promise<ZibObject> {
  const child = await writeGuarantee(`createFirstChild.${zib._id}`, async () => {
    const [first] = await zib.childrenZibAsync();
    if (first && RichTextStore.empty(first.key)) return first;
    const made = await createChildZib(zib, {}, 0);
    await made.setNoBullet(true);
    return made;
  });
  FocusManager.setFocusedElementId([
    ...surroundingWindow().getLastFocusedPaneComponentFocusId(),
    { type: FocusContext.HierarchyEditorTree },
    { type: FocusContext.HierarchyEditorTreePortal, key: zib._id },
    { type: FocusContext.HierarchyEditorTreeZib, key: child._id },
    { type: FocusContext.RichTextEditor },
  ]);
  return child;
}
