import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { service } from "#libs/shared/service.ts";

/** Shows a note beside the reference that the pointer is on. */
export const notePreview = service<{ show(reference: HTMLElement, zibId: string): void }>("notePreview");

/** Notes that stand for a passage of a source, such as a highlight. Answers whether it was shown there. */
export const passages = service<{ open(zib: ZibObject): Promise<boolean> }>("passages", { open: async () => false });
