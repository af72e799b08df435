import { richTextOfReply } from "#client/ai_calls/replies/reply_rich_text.ts";
import { openLines } from "#client/model/lines/needs.ts";
import { richTextParser } from "#client/model/needs.ts";
import { imageSlotOfImagePowerup } from "#client/model/payloads/pictures.ts";
import { isRichTextImageItem } from "#client/model/rich_text/elements.ts";
import { join } from "#client/model/rich_text/splitting.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { ImageElement, RichText, RichTextItem } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { lineTextOf, richTextOfLine } from "../line/line_text.ts";
import { imageReading } from "../line/needs.ts";
import { replaceZibTextLater } from "../line/zib_text_cache.ts";

/** What AI reads in the images, as one text. */
export async function imageUrlsToRichText(zibId: string, urls: readonly string[]): Promise<RichText> {
  const texts: RichText[] = [];
  await readImages(zibId, urls, (_, text) => void texts.push(text));
  return join(["\n"], texts);
}

/**
 * Each image of the line gives way to its text as soon as that is read; one that cannot be read stays. The user writes on
 * meanwhile, so an image is looked for by its address when its text is there.
 */
export function convertImagesToText(zibId: string, urls: readonly string[]): Promise<void> {
  return readImages(zibId, urls, (url, text) => putTextForImage(zibId, url, text));
}

/** `copy`: which of several with that address. One beside the line comes after all in its text. */
export async function putTextForImage(
  zibId: string,
  url: string,
  text: RichText,
  copy?: { imgId?: string; numSameBefore?: number },
): Promise<void> {
  const isMeant = (item: RichTextItem) =>
    isRichTextImageItem(item) && item.url === url && (!copy || item.imgId === copy.imgId);
  let isInText = false;
  await replaceZibTextLater(zibId, (current) => {
    const now = richTextOfLine(current);
    const index = now.flatMap((item, i) => (isMeant(item) ? i : []))[copy?.numSameBefore ?? 0];
    isInText = index !== undefined;
    return index !== undefined ? lineTextOf(now.toSpliced(index, 1, ...text)) : current;
  });
  if (isInText) return;
  const zib = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(zibId);
  if (!zib || !imageSlotOfImagePowerup(zib)?.some(isMeant)) return;
  // It stands beside the line.
  await writeGuarantee("putTextForSideImage", async () => {
    const added = zib.isTextEmpty() ? text : [" ", ...text];
    await openLines().rewrite(zib, ({ key, value }) =>
      value ? { key, value: [...value, ...added] } : { key: [...key, ...added] },
    );
    await zib.removePowerupByCode(BuiltInPowerupCode.Image);
  });
}

/** What AI reads in one image. `onText` gets it as it comes. Empty when the image has no text. */
export async function textOfImage(
  zibId: string,
  url: string,
  { image, onText, signal }: { image?: ImageElement; onText?(text: RichText): void; signal?: AbortSignal } = {},
): Promise<RichText> {
  const toText = async (html = "") => (html ? richTextOfReply(await textOfHtml(html)) : []);
  // An earlier part may be ready after a later one, or after the whole.
  let latest = 0;
  const onMessage =
    onText &&
    (async (html: string) => {
      const number = ++latest;
      const text = await toText(html);
      if (number === latest) onText(text);
    });
  const whole = await imageReading().readImage(url, zibId, { image, signal, onMessage });
  latest++;
  return toText(whole);
}

async function readImages(
  zibId: string,
  urls: readonly string[],
  take: (url: string, text: RichText) => unknown,
): Promise<void> {
  const count = urls.length;
  for (const [index, url] of urls.entries()) {
    const [id, n] = [`convert-image-to-text-${index}`, index + 1];
    const progress =
      count > 1
        ? translate("Converting image {{n}}/{{count}} to text...", { n, count })
        : translate("Converting image to text...");
    toast.info(progress, { id, autoClose: false });
    try {
      const text = await textOfImage(zibId, url);
      toast.dismiss(id);
      if (text.length > 0) await take(url, text);
      else toast.info(translate("No text found in image"), { id });
    } catch (error) {
      console.error("AI conversion failed:", error);
      const failure =
        count > 1
          ? translate("Failed to convert image {{n}} to text", { n })
          : translate("Failed to convert image to text");
      toast.error(failure, { id });
    }
  }
}

async function textOfHtml(html: string): Promise<string> {
  return (await richTextParser().load()).textsOfHTML(html).join("\n");
}
