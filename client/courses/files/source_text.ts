import { readStoredFile } from "#client/model/files/stored_files.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { courseTools } from "../needs.ts";
import { normalizeText } from "./file_text.ts";

const { UploadedFile } = BuiltInPowerupCode;
const MOST_PAGES = 500;

/** All that a file or a document of a course says. */
export async function textOfSource(source: ZibObject): Promise<string> {
  const url = source.getPowerupProperty(UploadedFile, PowerupSlotCodes.UploadedFile.URL);
  const text = url
    ? (await courseTools().readPdfPages(await readStoredFile(url, source.owner), MOST_PAGES)).join("\n\n")
    : (await linesOf(source)).join("\n");
  return normalizeText(text);
}

/** Without what is private: the text is read by AI, and may be shared. */
async function linesOf(zib: ZibObject): Promise<string[]> {
  const children = (await zib.childrenZibAsync()).filter((child) => !child.getDirectlyHasPrivatePowerup());
  const below = await Promise.all(children.map(async (child) => [textOf(child), ...(await linesOf(child))]));
  return below.flat();
}

const textOf = (zib: ZibObject) => RichTextStore.toString(zib.getText(), { knowledgeBaseId: zib.owner });
