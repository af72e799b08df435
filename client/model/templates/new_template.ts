import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import type { ZibObject } from "../zib/zib_object.ts";

/** What stands on its page is what notes with the tag begin with: the user goes on writing there. */
export async function openNewTemplate(tag: ZibObject): Promise<void> {
  const template = await writeGuarantee("createTemplateForTag", { isUserEdit: true }, () => tag.createTemplateForTag());
  await template.zoomIntoZib();
}
