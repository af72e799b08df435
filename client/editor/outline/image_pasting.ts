import type { ImageElement } from "#client/records/rich_text.ts";
import { failures } from "#client/runtime/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { imageElement, lastSelectedImagePercent } from "../images/image_element.ts";
import { isSupportedImage, saveImage } from "../images/stored_images.ts";
import { nextElementId } from "../line/items.ts";
import type { LineEditor } from "../line/line_editor.ts";
import { notices } from "../line/needs.ts";
import { replaceZibText } from "../line/zib_text_cache.ts";
import type { HierarchyEditorTreeController } from "./controller.ts";
import type { EditorTreeNode } from "./editor_tree_node.ts";

/** More images than this come as lines of their own. */
const MOST_IN_ONE_LINE = 3;

/** Lets the user pick image files for the line. */
export async function chooseImages(
  outline: HierarchyEditorTreeController,
  node: EditorTreeNode,
  line: LineEditor,
): Promise<void> {
  const input = document.createElement("input");
  input.type = "file";
  input.accept = "image/*";
  input.multiple = true;
  const isDone = new Promise((resolve) => {
    input.addEventListener("change", resolve);
    input.addEventListener("cancel", resolve);
  });
  input.click();
  await isDone;
  line.focus();
  await pasteImages(outline, node, line, [...(input.files ?? [])]);
}

/** A few images go into the line, more become lines of their own. */
export async function pasteImages(
  outline: HierarchyEditorTreeController,
  node: EditorTreeNode,
  line: LineEditor,
  files: readonly File[],
): Promise<void> {
  const images = supportedImages(files);
  if (images.length > MOST_IN_ONE_LINE && node.parentNode) await insertImageLines(outline, images, node);
  else if (images.length > 0) await insertImages(line, images, node.zibId);
}

/** Tells the user about the others. With some unsupported, nothing is taken. */
export function supportedImages(files: readonly File[]): readonly File[] {
  const images = files.filter(isSupportedImage);
  if (images.length === files.length) return images;
  const text =
    images.length === 0 ? "Image type not supported." : "Some image types are not supported and were not uploaded.";
  notices().warn(translate(text));
  return [];
}

async function insertImages(line: LineEditor, files: readonly File[], zibId: string): Promise<void> {
  const percent = lastSelectedImagePercent.getNonReactive();
  const elements = (await Promise.all(files.map((file) => elementOf(file, zibId)))).map((element) =>
    percent ? { ...element, percent } : element,
  );
  const isHere = line.element.isContentEditable && line.core.selection;
  if (isHere) line.commands.insertNodes(elements.map((element) => ({ ...element, elementId: nextElementId() })));
  // Somebody has gone on to another line, which must not get them.
  else await replaceZibText(zibId, (text) => ({ ...text, key: [...text.key, ...elements] }));
}

/** One line for each image, in their order: in place of an empty line, else behind it. Answers when their sizes are known. */
export async function insertImageLines(
  outline: HierarchyEditorTreeController,
  files: readonly File[],
  node: EditorTreeNode,
): Promise<void> {
  const elements = await Promise.all(files.map((file) => elementOf(file)));
  const lines = elements.map((element) => ({ key: [element], children: [] }));
  outline.clipboard.insertAt(node, lines);
}

/** Its file is written meanwhile. An image that could not be kept goes away again. */
async function elementOf(file: File, zibId?: string): Promise<ImageElement> {
  const { url, saved } = saveImage(file);
  saved.catch((error) => {
    failures().report(error, "saving an image");
    notices().warn(translate("Your image could not be saved."));
    if (zibId) void removeImage(zibId, url);
  });
  const size = await createImageBitmap(file).catch(() => undefined);
  const element = imageElement(url, file.name, size ? `${size.width}x${size.height}` : "");
  size?.close();
  return element;
}

function removeImage(zibId: string, url: string): Promise<void> {
  const without = (text: readonly unknown[]) => text.filter((item) => (item as ImageElement).url !== url);
  return replaceZibText(zibId, ({ key, value }) => ({
    key: without(key) as typeof key,
    ...(value && { value: without(value) as typeof value }),
  }));
}
