import { readStoredFile } from "#client/model/files/stored_files.ts";
import { loadReferencedZibs } from "#client/model/rich_text/plain_text.ts";
import { textToPublish } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { courseTools } from "../needs.ts";
import { normalizeText } from "./file_text.ts";

const { UploadedFile } = BuiltInPowerupCode;
const MOST_PAGES = 500;

/** All that a file or a document of a course says. */
export async function textOfSource(source: ZibObject): Promise<string> {
  const url = source.getPowerupProperty(UploadedFile, PowerupSlotCodes.UploadedFile.URL);
  if (url) {
    const pages = await courseTools().readPdfPages(await readStoredFile(url, source.owner), MOST_PAGES);
    return normalizeText(pages.join("\n\n"));
  }
  // By it one knows what is private.
  await source.getTinyGraphAsync();
  return normalizeText((await linesOf(source)).join("\n"));
}

/** Without what is private, and without its name: the text is read by AI, and may be shared. */
async function linesOf(zib: ZibObject): Promise<string[]> {
  const children = (await zib.childrenZibAsync()).filter((child) => !child.getHasAncestorWithPrivatePowerup());
  const below = await Promise.all(
    children.map(async (child) => {
      await loadReferencedZibs(child.getText(), child.owner);
      return [textToPublish(child, child.getText()), ...(await linesOf(child))];
    }),
  );
  return below.flat();
}
