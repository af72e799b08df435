import { createDocument } from "#client/model/documents/new_documents.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import type { DocumentEmbedItem } from "../items/drawing_item.ts";
import type { Box, Point } from "../items/points.ts";
import type { Edge } from "../items/shape_paths.ts";
import type { ToolContext } from "./canvas_tool.ts";
import { boxWithEdgeAt } from "./connectors.ts";

interface DocumentEmbedsOptions extends Pick<ToolContext, "store" | "undoRedo" | "zoomModule"> {
  knowledgeBaseId: string;
  /** The document that the canvas itself is. */
  documentId?: string;
  select(ids: readonly string[]): void;
}

/** A sheet of letter paper. */
const SIZE = { width: 500, height: Math.round((500 * 11) / 8.5) };

/** Documents that lie on the canvas. */
export class DocumentEmbeds {
  constructor(private readonly options: DocumentEmbedsOptions) {}

  createDocument(): Promise<string> {
    return writeGuarantee("createDocumentOnCanvas", async () => {
      const document = await createDocument(this.options.knowledgeBaseId);
      await this.keepPrivate(document);
      return document._id;
    });
  }

  /** Among the notes it stands elsewhere: what somebody puts onto a private canvas would go to AI. */
  async keepPrivate(document: ZibObject): Promise<void> {
    const { documentId, knowledgeBaseId } = this.options;
    const canvas = await getZibCollection(knowledgeBaseId).findOneAsync(documentId);
    await canvas?.getTinyGraphAsync();
    if (canvas?.getHasAncestorWithPrivatePowerup()) await document.setIsPrivate(true);
  }

  /** Around the point, or in the middle of the view. A canvas does not lie on itself. */
  insert(zibId: string, center: Point = this.options.zoomModule.getVisibleWorkspaceRect().getCenterPoint()): void {
    const { store, undoRedo, select, documentId } = this.options;
    if (zibId === documentId) return;
    const box = { ...SIZE, x: Math.round(center.x - SIZE.width / 2), y: Math.round(center.y - SIZE.height / 2) };
    const item = this.make(zibId, box);
    undoRedo.closeStep();
    store.addItem(item);
    undoRedo.closeStep();
    select([item._id]);
    this.options.zoomModule.adjustViewportToContainWorkspaceRect(item);
  }

  /** Not on the canvas yet: the middle of its edge lies at the point. */
  makeBeside(zibId: string, point: Point, edge: Edge): DocumentEmbedItem {
    return this.make(zibId, boxWithEdgeAt(point, edge, SIZE));
  }

  private make(zibId: string, box: Box): DocumentEmbedItem {
    const zIndex = this.options.store.getZIndexForNewItem();
    const base = { _id: generateId(), createdAt: currentTimeMs(), rotation: 0, opacity: 1, zIndex };
    return { ...base, ...box, type: "document_embed", zibId };
  }
}
