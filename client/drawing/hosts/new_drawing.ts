import { createDocument } from "#client/model/documents/new_documents.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";

/** A document with an empty page to draw on. It has a name at once, since a page shows none that could be typed. */
export function createDrawing(): Promise<ZibObject> {
  const day = new Date().toLocaleDateString(undefined, { day: "numeric", month: "long" });
  return createDocument(CURRENT_KNOWLEDGE_BASE, {
    fields: {
      [ZibFieldKeys.KEY]: [translate("Drawing of {{day}}", { day })],
      [ZibFieldKeys.APPLIED_POWERUPS]: { [BuiltInPowerupCode.HandwrittenDocument]: { v: true } },
    },
  });
}
