import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";

/** What stands on its page is what notes with the tag begin with: the user goes on writing there. */
export function openNewTemplate(tag: ZibObject): Promise<void> {
  return holdingKeys(async () => {
    const create = () => tag.createTemplateForTag();
    const template = await writeGuarantee("createTemplateForTag", { isUserEdit: true }, create);
    // With the caret, which may have been nowhere before.
    await template.goToZib({ documentIdOverride: template._id });
  });
}
