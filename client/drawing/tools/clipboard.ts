import { copyFiles } from "#client/editor/clipboard/foreign_files.ts";
import {
  drawingFromElsewhere,
  isOrigin,
  type LineOrigin,
  originOfDrawing,
  photosIn,
} from "#client/editor/clipboard/foreign_lines.ts";
import { wordsOfPaste } from "#client/editor/clipboard/pasted_words.ts";
import type { ChosenImages } from "#client/editor/images/image_question.tsx";
import { richTextToClipboardHtml } from "#client/editor/line/input/clipboard.ts";
import { extensionOf, typeOfExtension } from "#client/model/files/file_types.ts";
import { saveFile } from "#client/model/files/stored_files.ts";
import { keepImageData, keepWebImage, saveImage } from "#client/model/files/stored_images.ts";
import { UploadedPDFPowerup } from "#client/model/files/uploaded_pdf.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import type { DrawingItem as StoredDrawingItem } from "#client/records/drawing_item.ts";
import type { DrawingElement, RichText } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { orAfter } from "#client/runtime/waiting/sleep.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { makeDrawingElement } from "../items/drawing_element.ts";
import { type DrawingItem, type ImageItem, readItem, type TextItem } from "../items/drawing_item.ts";
import { drawnBox } from "../items/item_box.ts";
import { type Box, boxAround, clamp, DCWorkspaceFrameRect, type Point, roundCoordinate } from "../items/points.ts";
import type { DrawingCanvasStore } from "../store/canvas_store.ts";
import { copiesOf } from "../store/item_operations.ts";
import type { ToolContext } from "./canvas_tool.ts";
import type { DocumentEmbeds } from "./document_embeds.ts";
import { DUPLICATE_BESIDE, type SelectionActions } from "./selection_actions.ts";

/** The browser writes other types only with this prefix, and refuses all of them without. */
const CANVAS_TYPE = "web drawing-canvas/json";
const PLAIN_CANVAS_TYPE = "drawing-canvas/json";
const { virtualClipboardData } = FastSession;
const staysOnCanvas: readonly string[] = ["pdf_area_highlight", "document_embed", "viewable_occlusion_area"];
const PASTE_MARGIN = 40;
const TEXT_WIDTH = 320;
const IMAGE_PART_OF_VIEW = 0.4;
const LONGEST_LOAD_MS = 2000;

interface CanvasClipboardOptions extends Pick<ToolContext, "store" | "undoRedo" | "zoomModule"> {
  knowledgeBaseId: string;
  /** The note that the canvas belongs to. */
  documentId?: string;
  actions: SelectionActions;
  documentEmbeds: DocumentEmbeds;
  select(ids: readonly string[]): void;
  isMindMapLine(itemId: string): boolean;
  /** Moves with the items. */
  overlay: HTMLElement;
  /** Brings what is on the canvas to the notes. */
  save(): Promise<void>;
}

/**
 * Of the covers that were cut last. Pasted in the same note they are the same cards, with all that was learnt, also on another
 * picture of its line and once the canvas was closed.
 */
let cutCards: { ids: readonly string[]; documentId?: string; store: DrawingCanvasStore } | undefined;

/** Those that the canvas before has again, after an undo or a paste there, stay with it: one card would ask for both pictures. */
function cardsThatGoOn(store: DrawingCanvasStore, documentId?: string): ReadonlySet<string> | undefined {
  if (!cutCards || cutCards.documentId !== documentId) return undefined;
  if (cutCards.store !== store) {
    const there = new Set(cutCards.store.getItemsArray().map(({ occlusionCard }) => occlusionCard?.cId));
    cutCards = { ids: cutCards.ids.filter((id) => !there.has(id)), documentId, store };
  }
  return new Set(cutCards.ids);
}

/** Copies items to other canvases and their words to other programs, and takes in what comes from both. */
export class CanvasClipboard {
  /** Who pastes right after it means what was copied. */
  private copying: Promise<boolean> = Promise.resolve(true);
  /** What was copied here last, and how often it lies here since: each copy goes beside the one before. */
  private copied?: { json: string; count: number };

  constructor(private readonly options: CanvasClipboardOptions) {}

  /** Answers whether other canvases and programs can have it now. */
  copy(items = this.options.actions.itemsWithThoseInGroups): Promise<boolean> {
    this.copying = this.write(items);
    return this.copying;
  }

  private async write(items: readonly DrawingItem[]): Promise<boolean> {
    if (items.length === 0) return false;
    const origin = originOfDrawing(asStored(items), this.options.knowledgeBaseId);
    const json = JSON.stringify({ items, origin });
    this.copied = { json, count: 1 };
    const texts = items.flatMap((item) => ("text" in item && item.text?.length ? [item.text] : []));
    const words: RichText = RichTextStore.join(["\n"], texts);
    const plain = texts.length > 0 ? RichTextStore.toString(words) : json;
    const drawing = this.drawingOf(items);
    const html = drawing
      ? richTextToClipboardHtml([drawing], undefined, texts.length > 0 ? words : [drawing])
      : RichTextStore.toHTML(words);
    const data = { [PLAIN_CANVAS_TYPE]: json, "text/plain": plain, "text/html": html };
    virtualClipboardData.set({ ...virtualClipboardData.getNonReactive(), ...data });
    const blobs = { [CANVAS_TYPE]: json, "text/plain": plain, "text/html": html };
    const entries = Object.entries(blobs).map(([type, content]) => [type, new Blob([content], { type })]);
    try {
      await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(entries))]);
      return true;
    } catch (error) {
      console.error("The canvas could not write to the clipboard", error);
      toast.error(translate("Nothing was copied: the clipboard cannot be written to."));
      return false;
    }
  }

  /** For the notes. Words come as such, and covers stay: they would make cards there. */
  private drawingOf(copied: readonly DrawingItem[]): DrawingElement | undefined {
    const { isMindMapLine, store } = this.options;
    const items = copied.filter((item) => !item.occlusionCard && !staysOnCanvas.includes(item.type));
    const isWords = ({ _id, type }: DrawingItem) => type === "text" || type === "mindmap" || isMindMapLine(_id);
    const around = boxAround(items.map(drawnBox));
    if (!around || items.every(isWords)) return undefined;
    const size = { width: Math.ceil(around.width), height: Math.ceil(around.height) };
    return makeDrawingElement(size, copiesOf(items, store, { x: -around.x, y: -around.y }));
  }

  async cut(): Promise<void> {
    const { actions, documentId, store } = this.options;
    const items = actions.itemsWithThoseInGroups;
    if (!(await this.copy(items))) return;
    if (this.copied) this.copied.count = 0;
    const ids = items.flatMap(({ occlusionCard }) => occlusionCard?.cId ?? []);
    cutCards = { ids, documentId, store };
    // A marked area would not come back with the paste, and its notes would be gone.
    await actions.remove(items.filter(({ type }) => type !== "pdf_area_highlight"));
  }

  /**
   * What was copied on this canvas comes beside it, where that is in view, all else in the middle of the view. The first thing that can
   * be read counts.
   */
  paste(at?: Point): Promise<void> {
    return this.untilSaved(this.pasteAt(at));
  }

  insertImage(image: Blob, center: Point): Promise<void> {
    return this.untilSaved(this.addImage(image, center));
  }

  /** A PDF becomes a document that lies on the canvas. */
  insertPdf(file: File, center: Point): Promise<void> {
    return this.untilSaved(this.addPdf(file, center));
  }

  insertChosenImages(chosen: ChosenImages, center: Point): Promise<void> {
    return this.untilSaved(this.addChosenImages(chosen, center));
  }

  /** Large files take a moment. A window that closes meanwhile waits for them. */
  private untilSaved(adding: Promise<void>): Promise<void> {
    // What can't be saved now is tried again.
    unwrittenWork.during(adding.then(this.options.save)).catch(() => {});
    return adding;
  }

  private async pasteAt(at?: Point): Promise<void> {
    await this.copying;
    const center = at ?? this.options.zoomModule.getVisibleWorkspaceRect().getCenterPoint();
    const entries = await navigator.clipboard.read().catch((error: Error) => {
      if (error.name === "NotAllowedError") {
        toast.error(translate("Clipboard access denied. Please allow clipboard permissions in your browser."));
      }
      return [];
    });
    for (const entry of entries) {
      const type = entry.types.find((each) => each === CANVAS_TYPE || each === PLAIN_CANVAS_TYPE);
      if (type && (await this.pasteItems(await (await entry.getType(type)).text(), center, !at))) return;
    }
    for (const entry of entries) {
      const type = entry.types.find((each) => each.startsWith("image/"));
      if (type) return this.addImage(await entry.getType(type), center);
    }
    for (const entry of entries) {
      if (!entry.types.includes("text/plain")) continue;
      const text = await (await entry.getType("text/plain")).text();
      if (await this.pasteItems(text, center, !at)) return;
      const address = text.trim();
      if (isImageAddress(address) && (await this.insertWebImage(address, center))) return;
      const html = entry.types.includes("text/html") ? await (await entry.getType("text/html")).text() : "";
      const words = await wordsOfPaste({ text, html, entries: {} }, this.options.knowledgeBaseId);
      if (address) return this.insertText(words, center);
    }
  }

  private async addChosenImages(chosen: ChosenImages, center: Point): Promise<void> {
    if ("files" in chosen) for (const image of chosen.files) await this.addImage(image, center);
    else if (!(await this.insertWebImage(chosen.image.url, center)))
      toast.error(translate("The image could not be loaded."));
  }

  private async addImage(image: Blob, center: Point): Promise<void> {
    const { zoomModule, knowledgeBaseId } = this.options;
    try {
      const [url, ratio] = await Promise.all([saveImage(image, knowledgeBaseId), ratioOf(image)]);
      const width = (IMAGE_PART_OF_VIEW * zoomModule.canvasWidth) / zoomModule.zoomLevel;
      this.insert<ImageItem>({ ...this.itemAt(center, width, width * ratio), type: "image", url });
    } catch (error) {
      console.error("The image could not be put on the canvas", error);
      toast.error(translate("The image could not be loaded."));
    }
  }

  private async addPdf(file: File, center: Point): Promise<void> {
    const { knowledgeBaseId, documentEmbeds, overlay } = this.options;
    const placeholder = overlay.appendChild(document.createElement("div"));
    placeholder.className = "drawing-placeholder";
    placeholder.textContent = file.name;
    placeholder.style.cssText = `left:${center.x}px;top:${center.y}px`;
    try {
      const url = await saveFile(file, extensionOf(file.type), knowledgeBaseId);
      const pdf = await UploadedPDFPowerup.getOrCreatePDFZibFromURL(url, knowledgeBaseId, file.name);
      await documentEmbeds.keepPrivate(pdf);
      documentEmbeds.insert(pdf._id, center);
    } catch (error) {
      console.error("The PDF could not be put on the canvas", error);
      toast.error(translate("“{{name}}” could not be added.", { name: file.name }));
    } finally {
      placeholder.remove();
    }
  }

  /** Answers false for an address at which there is no image: it may be that of an article. */
  private async insertWebImage(address: string, center: Point): Promise<boolean> {
    const { knowledgeBaseId, zoomModule } = this.options;
    const ratio = await ratioAt(address);
    if (ratio === undefined) return false;
    const url = address.startsWith("data:")
      ? (await keepImageData({ i: "i", url: address }, knowledgeBaseId)).url
      : ((await keepWebImage(address, knowledgeBaseId)) ?? address);
    const width = (IMAGE_PART_OF_VIEW * zoomModule.canvasWidth) / zoomModule.zoomLevel;
    this.insert<ImageItem>({ ...this.itemAt(center, width, width * ratio), type: "image", url });
    return true;
  }

  private insertText(text: string, center: Point): void {
    const fontSize = 18;
    const lines = text.split("\n").reduce((sum, line) => sum + Math.max(1, Math.ceil(line.length / 34)), 0);
    const place = this.itemAt(center, TEXT_WIDTH, lines * Math.round(fontSize * 1.4));
    this.insert<TextItem>({ ...place, type: "text", text: [text], fontSize });
  }

  private insert<Item extends DrawingItem>(item: Omit<Item, "zIndex">): void {
    const { store, undoRedo, select } = this.options;
    undoRedo.closeStep();
    store.addItem({ ...item, zIndex: store.getZIndexForNewItem() } as Item);
    undoRedo.closeStep();
    select([item._id]);
  }

  private itemAt({ x, y }: Point, width: number, height: number) {
    const rect = new DCWorkspaceFrameRect(x - width / 2, y - height / 2, width, height);
    const by = this.wayInto(rect);
    return {
      _id: generateId(),
      createdAt: currentTimeMs(),
      rotation: 0,
      opacity: 1,
      x: roundCoordinate(rect.x + by.x),
      y: roundCoordinate(rect.y + by.y),
      width: roundCoordinate(width),
      height: roundCoordinate(height),
    };
  }

  /** Text from anywhere may look like items: only what can be read as such becomes one. */
  private async pasteItems(json: string, center: Point, isBesideOriginal: boolean): Promise<boolean> {
    const items = await this.itemsFrom(json);
    const around = boxAround(items.map((item) => DCWorkspaceFrameRect.fromDrawingItem(item).getUnrotatedBoundingBox()));
    if (!around) return false;
    const beside = isBesideOriginal ? this.placeBeside(json, around) : undefined;
    const to = beside ?? { x: center.x - around.width / 2, y: center.y - around.height / 2 };
    const by = this.wayInto(new DCWorkspaceFrameRect(to.x, to.y, around.width, around.height));
    const { actions, documentId, store } = this.options;
    const cards = cardsThatGoOn(store, documentId);
    actions.insertCopies(items, { x: to.x - around.x + by.x, y: to.y - around.y + by.y }, cards);
    return true;
  }

  /** What was cut comes back to its place first. */
  private placeBeside(json: string, { x, y, width, height }: Box): Point | undefined {
    const { copied } = this;
    if (copied?.json !== json) return undefined;
    const place = { x: x + copied.count * DUPLICATE_BESIDE.x, y: y + copied.count * DUPLICATE_BESIDE.y };
    const view = this.options.zoomModule.getVisibleWorkspaceRect();
    if (!view.containsPoint({ x: place.x + width / 2, y: place.y + height / 2 })) return undefined;
    copied.count++;
    return place;
  }

  /** In another knowledge base there are neither the notes that they name nor their pictures. */
  private async itemsFrom(json: string): Promise<DrawingItem[]> {
    const { items, origin } = readCopied(json);
    const { knowledgeBaseId } = this.options;
    if (!origin || origin.knowledgeBaseId === knowledgeBaseId) return items;
    // Any page can write to the clipboard, and may be after other files.
    const stored = asStored(items);
    const urls = photosIn(stored).filter((url) => typeOfExtension(url.split(".").at(-1)!).startsWith("image/"));
    await copyFiles(urls, origin.knowledgeBaseId, knowledgeBaseId);
    return drawingFromElsewhere(stored, origin).flatMap((item) => readItem(item) ?? []);
  }

  /** What is pasted near the edge of a page still lies on it. */
  private wayInto({ x, y, width, height }: DCWorkspaceFrameRect): Point {
    const bounds = this.options.store.getBounds();
    const area = bounds.type === "fixed" ? bounds : this.options.zoomModule.getVisibleWorkspaceRect();
    const [left, top] = [(area.x ?? 0) + PASTE_MARGIN, (area.y ?? 0) + PASTE_MARGIN];
    const right = (area.x ?? 0) + area.width - PASTE_MARGIN;
    const bottom = (area.y ?? 0) + area.height - PASTE_MARGIN;
    return {
      x: clamp(x, left, Math.max(left, right - width)) - x,
      y: clamp(y, top, Math.max(top, bottom - height)) - y,
    };
  }
}

const asStored = (items: readonly DrawingItem[]) => items as unknown as readonly StoredDrawingItem[];

function readCopied(json: string): { items: DrawingItem[]; origin?: LineOrigin } {
  if (!/^\s*[[{]/.test(json)) return { items: [] };
  try {
    const parsed = JSON.parse(json);
    // An earlier version has copied the items alone.
    const copied: unknown = Array.isArray(parsed) ? parsed : parsed.items;
    if (!Array.isArray(copied)) return { items: [] };
    const items = copied.flatMap((stored) => {
      const item =
        stored && typeof stored === "object" ? readItem({ ...stored, _id: generateIdOf(stored) }) : undefined;
      if (!item || "deletedAt" in item) return [];
      return item.type === "image" && !isSafeImage(item.url) ? [] : [item];
    });
    return { items, ...(isOrigin(parsed.origin) && { origin: parsed.origin }) };
  } catch {
    return { items: [] };
  }
}

/** Arrows name the items that they are attached to, so the ids stay until the copies get their own. */
const generateIdOf = (stored: { _id?: unknown }) => (typeof stored._id === "string" ? stored._id : generateId());

const isSafeImage = (url: unknown): boolean =>
  typeof url === "string" && /^(https?:|data:image\/|%LOCAL_FILE%)/.test(url);

const isImageAddress = (text: string): boolean => /^(https?:\/\/|data:image\/)\S+$/.test(text);

/** Height by width. A picture that can't be measured gets a square. */
async function ratioOf(image: Blob): Promise<number> {
  const address = URL.createObjectURL(image);
  const ratio = await ratioAt(address);
  URL.revokeObjectURL(address);
  return ratio ?? 1;
}

/** Nothing where there is no image, or none that comes in time. */
async function ratioAt(address: string): Promise<number | undefined> {
  const element = new Image();
  element.referrerPolicy = "no-referrer";
  element.src = address;
  // An image that cannot be read has no width.
  await orAfter(LONGEST_LOAD_MS, element.decode()).catch(() => {});
  return element.naturalWidth > 0 ? element.naturalHeight / element.naturalWidth : undefined;
}
