import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import { labsImageToTextMenuOnPaste } from "../../images/image_element.ts";
import { keepImageFiles } from "../../images/image_files.ts";
import { convertImagesToText } from "../../images/image_text.ts";
import { mayAskAi } from "../../line/ai_consent.ts";
import { KeptPlace } from "../../line/kept_place.ts";
import type { LineEditor } from "../../line/line_editor.ts";
import { imageReading, type LineText } from "../../line/needs.ts";
import type { HierarchyEditorTreeController as Outline } from "../controller.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";

/** More images than this come as lines of their own. */
const MOST_IN_ONE_LINE = 3;

/** Lets the user name images for the line. */
export async function chooseImages(outline: Outline, line: LineEditor): Promise<void> {
  const place = new KeptPlace(line);
  const node = outline.focus.isInBlock ? undefined : outline.focus.node;
  const anchor = line.view.getAccurateNativeSelectionBoundingRect("focus") ?? line.element.getBoundingClientRect();
  const { askForImages } = await import("../../images/image_question.tsx");
  const chosen = await askForImages(anchor);
  if (!line.isDisposed) line.focus();
  if (!chosen) return;
  if ("files" in chosen) return pasteImages(outline, place, chosen.files, node);
  const text = await outline.notes.settle({ key: [chosen.image] });
  await place.insert(text.key);
  keepOnceWritten(text, outline, place);
}

/** A cell has a note only from its first words on, and its images are looked for there. */
function keepOnceWritten(text: LineText, { notes, texts, writes }: Outline, { zibId }: KeptPlace): void {
  texts.endTyping();
  void writes.whenIdle().then(() => notes.keepImages(zibId, text));
}

/**
 * A few images go into the line, more become lines of their own. In a cell, which is no line, all stand side by side. What was
 * selected stays unless they arrive.
 */
export async function pasteImages(
  outline: Outline,
  place: KeptPlace,
  files: readonly File[],
  node: EditorTreeNode | undefined,
  writingPlace = outline.focus.writingPlace,
): Promise<void> {
  if (files.length > MOST_IN_ONE_LINE && node) return uploadFilesIntoZibs(outline, files, node, writingPlace);
  void recordUsage("pasteImage");
  const images = await keepImageFiles(files);
  if (images.length === 0) return;
  outline.texts.endTyping();
  await place.insert(images);
  keepOnceWritten({ key: images }, outline, place);
  const urls = images.map(({ url }) => url);
  if (labsImageToTextMenuOnPaste.getNonReactive()) offerText(place, urls);
}

function offerText({ line, zibId }: KeptPlace, urls: readonly string[]): void {
  const caret = line.isDisposed ? undefined : line.view.getAccurateNativeSelectionBoundingRect("focus");
  if (!caret || !mayAskAi(imageReading(), zibId)) return;
  const count = urls.length;
  const label =
    count > 1 ? translate("AI Convert to Text ({{count}} images)", { count }) : translate("AI Convert to Text");
  showMenu({ getBoundingClientRect: () => caret }, [
    { label: translate("Image") },
    { label, action: () => void convertImagesToText(zibId, urls) },
  ]);
}

/**
 * One line for each image or film, in their order: from an empty line on, else behind it. With the title as target they come
 * first. Other files become sources of the document. `writingPlace`: that of the moment in which they came.
 */
export async function uploadFilesIntoZibs(
  outline: Outline,
  files: readonly File[],
  target: EditorTreeNode,
  writingPlace: readonly unknown[],
): Promise<void> {
  void recordUsage("pasteImage");
  const pictures = files.filter(({ type }) => type.startsWith("image/"));
  const images = pictures.length > 0 ? await keepImageFiles(pictures) : [];
  const films = files.filter(({ type }) => type.startsWith("video/"));
  const sources = files.filter((file) => !pictures.includes(file) && !films.includes(file));
  const { addSources, keepFilms } = await import("./dropped_files.ts");
  const texts = [...images.map((image) => [image]), ...(await keepFilms(films, outline.notes.knowledgeBaseId))];
  // Photos take seconds. Whoever has gone on writing meanwhile goes on there.
  const keepsCaret = outline.focus.writingPlace.some((each, i) => each !== writingPlace[i]);
  await addLines(outline, texts, target, keepsCaret);
  // Their import may take long, or fail.
  if (sources.length > 0) await addSources(outline, sources);
}

async function addLines(
  outline: Outline,
  keys: readonly RichText[],
  target: EditorTreeNode,
  keepsCaret: boolean,
): Promise<void> {
  if (keys.length === 0) return;
  const lines = keys.map((key) => ({ key, children: [] }));
  const { clipboard, edits, texts, tree } = outline;
  // The user may have gone to another document meanwhile, or removed the line. They come at the end then.
  if (!outline.display || !tree.has(target)) {
    const { createZibsFromLineTree } = await import("./paste_into_zib.ts");
    const notes = getZibCollection(outline.notes.knowledgeBaseId);
    // A list of references is no note.
    const document = (await notes.findOneAsync(tree.rootId)) ?? (await notes.findOneAsync(outline.documentId));
    if (document) await createZibsFromLineTree("uploadFilesIntoZibs", lines, document);
    return;
  }
  texts.endTyping();
  if (target.childrenNodes.length === 0 || target === tree.root) clipboard.insertAt(target, lines, false, keepsCaret);
  else edits.insertLines(target.parentNode!, target.nodePositionAmongstSiblings + 1, lines, { keepsCaret });
}
