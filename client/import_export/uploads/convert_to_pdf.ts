/*
 * Has a server turn a file into a PDF and passes that PDF to the importer registered for its kind.
 * `makeConvertedSource` first asks for consent where the notes are local; `convertToPdf` then
 * uploads the file, waits for the conversion job and downloads the result, telling its progress in
 * a toast. A declined question ends as undefined, while a failure is thrown with a translated
 * message. `confirmMarkdownUpload` stands apart: it only asks, and its caller acts on the answer.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { isBackendInReach } from "#client/storage/backend/backend_request.ts";
import {
  getUploadStatusMessage,
  putFile,
  requestUploadPlace,
  statusOfFailedUpload,
  UploadRoute,
} from "#client/storage/backend/file_uploads.ts";
import { LongPollingJobKind, runLongPollingJob } from "#client/storage/backend/long_polling_jobs.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { isLocalKnowledgeBase } from "#client/storage/ids/knowledge_base_id.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { importedFileKinds } from "#client/ui/registries/imported_file_kinds.ts";

/** Reactive. A server makes the PDF. */
export const canConvertToPdf = (): boolean => isBackendInReach() && SignInStore.get() !== undefined;

/** A source to read and mark, of a file that only a PDF of can be read here. Nothing when the person changes their mind. */
export async function makeConvertedSource(
  file: File,
  owner = currentKnowledgeBaseId(),
): Promise<ZibObject | undefined> {
  // This has to come before `convertToPdf`, which sends the file. For other knowledge bases
  // nothing is asked.
  if (isLocalKnowledgeBase(owner) && !(await confirmTemporaryPdfUpload())) return undefined;
  const pdf = await convertToPdf(file, owner);
  // The kind is looked up for the new PDF, not for the original file. If none takes it, the result
  // is undefined, as after a refusal.
  return importedFileKinds.of(pdf)?.makeSource(pdf, owner);
}

/** Notes that are only on this computer leave it for nothing that nobody was asked about. */
const confirmTemporaryPdfUpload = () =>
  confirmUser(
    translate(
      "To annotate this file, Kessaro needs to convert it to a PDF. If you proceed, this file will be briefly sent to our web server for conversion. The converted PDF will be saved to your computer's local knowledge base, and any uploaded data on our servers will be immediately deleted.",
    ),
  );

/** What to do with a text that somebody wants to read and mark. */
export async function confirmMarkdownUpload(): Promise<"annotate" | "import" | "cancel"> {
  let isImported = false;
  const isAccepted = await confirmUser(
    translate(
      "You've chosen to upload and annotate a Markdown file. If you continue, it will be converted to a PDF and opened for reading.  Alternatively, you can import this file as a document into your notes. How do you want to proceed?",
    ),
    {
      acceptButtonLabel: translate("Convert and Annotate"),
      extraButtons: [
        {
          label: translate("Import as Notes"),
          action: () => {
            isImported = true;
          },
        },
      ],
    },
  );
  // The extra button leaves its mark in `isImported` only, so a dialog that wasn't accepted can
  // still mean "import". With neither, it was cancelled.
  if (isAccepted) return "annotate";
  return isImported ? "import" : "cancel";
}

async function convertToPdf(file: File, knowledgeBaseId: string): Promise<File> {
  // Each text carries the same id, made from the file's name, and stays until the `finally` below
  // dismisses it.
  const tell = (text: string) => toast.info(`${file.name}: ${text}`, { id: `convert:${file.name}`, autoClose: false });
  const shown = tell(translate("Uploading..."));
  try {
    const { name: fileName, type: fileType, size: fileBytes } = file;
    const place = await requestUploadPlace(UploadRoute.UploadPDF, { fileName, fileType, fileBytes, knowledgeBaseId });
    const onProgress = ({ loaded, total }: { loaded: number; total: number }) => {
      // Rounding down keeps this below 100: 1999 of 2000 bytes give 99%. At the end, or with a
      // total of 0, nothing is told and nothing is divided.
      if (loaded < total)
        tell(translate("Uploading... {{progress}}%", { progress: Math.floor((100 * loaded) / total) }));
    };
    // Content that the server already has isn't sent again; `place.url` serves the job either way.
    if (!place.alreadyExists) await putFile(place, file, { onProgress });
    tell(translate("Processing your file..."));
    const { resultUrl } = await runLongPollingJob<{ resultUrl: string }>(LongPollingJobKind.FileConversion, {
      url: place.url,
      convertToFileType: "pdf",
    });
    const response = await fetch(resultUrl);
    // `fetch` doesn't reject on an HTTP error, so without this an error page would be wrapped up
    // as a PDF.
    if (!response.ok) throw new Error(`The PDF could not be fetched: ${response.status}`);
    // Only the last ending is replaced: "talk.v2.pptx" becomes "talk.v2.pdf", and "talk" becomes
    // "talk.pdf".
    return new File([await response.blob()], fileName.replace(/(\.\w+)?$/, ".pdf"), { type: "application/pdf" });
  } catch (error) {
    // The error thrown below holds only the status text, so the cause is kept in the console.
    console.error("A file could not be converted", error);
    const errorMessage = getUploadStatusMessage(statusOfFailedUpload(error));
    throw new Error(translate("Error uploading file: {{errorMessage}}", { errorMessage }));
  } finally {
    toast.dismiss(shown);
  }
}
