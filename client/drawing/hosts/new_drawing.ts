import { createDocument } from "#client/model/documents/new_documents.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";

const { HandwrittenDocument } = BuiltInPowerupCode;

/**
 * A document with an empty page to draw on, or a ground without end. It has a name at once, since a canvas shows none that
 * could be typed.
 */
export function createDrawing({ isInfinite = false } = {}): Promise<ZibObject> {
  const day = new Date().toLocaleDateString(undefined, { day: "numeric", month: "long" });
  const name = isInfinite ? translate("Whiteboard of {{day}}", { day }) : translate("Drawing of {{day}}", { day });
  return writeGuarantee("createDrawing", async () => {
    const document = await createDocument(currentKnowledgeBaseId(), {
      fields: {
        [ZibFieldKeys.KEY]: [name],
        [ZibFieldKeys.APPLIED_POWERUPS]: { [HandwrittenDocument]: { v: true } },
      },
    });
    const { InfiniteCanvas } = PowerupSlotCodes.HandwrittenDocument;
    if (isInfinite) await document.setPowerupProperty(HandwrittenDocument, InfiniteCanvas, ["true"]);
    return document;
  });
}
