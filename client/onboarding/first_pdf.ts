import { sourceReading } from "#client/learning/needs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { importedFileKinds } from "#client/ui/registries/imported_file_kinds.ts";
import { ToldFailure } from "./failure_reports.ts";

const MEGABYTE = 1_000_000;
/** A first lesson needs a chapter, not a library. */
const LARGEST_PDF = 100 * MEGABYTE;

/** The one PDF that can be learnt from. Throws when there is something else. */
export function validateOnboardingPdf(files: readonly File[], largest = LARGEST_PDF): File | undefined {
  const [file] = files;
  if (!file) return undefined;
  const refuse = (text: string) => new ToldFailure(text, { ignoreSentry: true });
  if (files.length > 1 || !/\.pdf$/i.test(file.name)) throw refuse(translate("Choose one PDF file."));
  if (file.size === 0) throw refuse(translate("This file is empty. Choose another file."));
  if (file.size > largest) {
    const text = "This file is {{fileSize, number}} MB. Choose a file up to {{maxSize, number}} MB.";
    const sizes = { fileSize: Math.ceil(file.size / MEGABYTE), maxSize: Math.round(largest / MEGABYTE) };
    throw refuse(translate(text, sizes));
  }
  return file;
}

/** The file stays on this computer; the account's other devices get it later. */
export async function makeFirstSource(file: File): Promise<ZibObject> {
  const source = await importedFileKinds.of(file)?.makeSource(file);
  if (!source) throw new Error(translate("Your file wasn’t added. Please try again."));
  return source;
}

export async function uploadOnboardingPdf(file: File): Promise<ZibObject> {
  void recordUsage("InteractiveOnboardingUploadStarted");
  try {
    const source = await makeFirstSource(file);
    void recordUsage("InteractiveOnboardingUploadCompleted");
    return source;
  } catch (cause) {
    void recordUsage("InteractiveOnboardingUploadFailed");
    const onboardingFileKind = !file.type ? "absent" : file.type === "application/pdf" ? "pdf" : "other";
    const facts = { onboardingPhase: "upload-file", onboardingFileBytes: file.size, onboardingFileKind };
    throw new ToldFailure(messageOf(cause), { cause, facts });
  }
}

/** Nothing for a file that can't be read. Whoever needs its text tells of that. */
export async function countPages(source: ZibObject): Promise<number | undefined> {
  const pdf = await sourceReading()
    .openPdf?.(source)
    .catch(() => undefined);
  pdf?.close();
  return pdf?.pageCount;
}
