/*
 * Runs text recognition for PDFs on the backend and puts the resulting copy in place of the file.
 * A run goes from runPdfOcr to work, which uploads the file if needed, waits for the job, stores
 * the result and writes the slots. The slots outlast the window, so startOcrIfNeeded can go on
 * with an interrupted request. The map of jobs decides who may write: after each long wait a job
 * checks that it is still the current one. Restoring or replacing the file takes the job out
 * first.
 */
import { z } from "zod";
import { sendFile, whyFileStays } from "#client/ai_calls/calls/sent_files.ts";
import { isFileWithinReach, nameOfStoredFile, readStoredFile, saveFile } from "#client/model/files/stored_files.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ReactiveMap } from "#client/runtime/signals/reactive_map.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { ipcFetchHttpFile } from "#client/runtime/window/desktop_host.ts";
import { isSignedOut } from "#client/settings/account/accounts.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { callServerApi, isBackendInReach } from "#client/storage/backend/backend_request.ts";
import { UploadRoute } from "#client/storage/backend/file_uploads.ts";
import { LongPollingJobKind, runLongPollingJob } from "#client/storage/backend/long_polling_jobs.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { getAiFeatureNoticeToastOptions } from "#client/ui/controls/ai_feature_notice.tsx";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { DrawingCanvasPDFRasterWorkerDestroyedError } from "../raster/raster_worker_client.ts";
import { currentRequest, hasOriginalBeforeOcr, readSlot, writeSlots } from "./ocr_slots.ts";
import { ocrNeedOf } from "./text_layer.ts";

export interface OcrJobStatus {
  status: "not_started" | "started" | "reuploading" | "completed" | "failed";
  /** From 0 to 1. */
  progress: number;
}

/**
 * Compared by identity: a second job for the same address is still another job.
 */
interface Job {
  url: string;
  forceOcr: boolean;
  promise: Promise<void>;
}

const NOT_STARTED: OcrJobStatus = { status: "not_started", progress: 0 };
const statusByZib = new ReactiveMap<string, OcrJobStatus>("ocrJobStatus");
/** One for each PDF. A job that is not in here any more writes nothing. */
const jobs = new Map<string, Job>();
/** Whether an open PDF needs a job is known only once its pages were read. */
const looks = new Map<string, Promise<void>>();

/** Reactive. */
export const ocrJobStatusOf = (zibId: string): OcrJobStatus => statusByZib.get(zibId) ?? NOT_STARTED;

function setStatus(zibId: string, status: OcrJobStatus["status"]): void {
  // Only a start sets the progress back. A job that fails at 0.4 keeps 0.4 beside its new status.
  const progress = status === "started" ? 0 : (statusByZib.getNonReactive(zibId)?.progress ?? 0);
  statusByZib.set(zibId, { status, progress });
}

/**
 * Has the backend recognise the text of a PDF. The copy with the text takes the place of the file, with all that is marked in it, and
 * the file of before can be brought back.
 */
export async function runPdfOcr(pdfZib: ZibObject, options: { forceOcr?: boolean } = {}): Promise<void> {
  // Throws before a job is entered or a slot written, so a refusal leaves no trace in the note.
  refuseWhereNotPossible(pdfZib);
  const url = readSlot(pdfZib, "URL");
  if (!url)
    throw new DomainError({ statusCode: 400, code: "no_pdf_url", message: "No PDF URL found", ignoreSentry: true });
  const key = keyOf(pdfZib);
  // It may be for an earlier file, which is why its address is compared below.
  const running = jobs.get(key);
  const mode = currentRequest(pdfZib);
  // The caller's choice goes first, then that of a job running on the same file, then the stored
  // request. After "failed:a.pdf", a call without options therefore forces recognition.
  const forceOcr =
    options.forceOcr ?? (running?.url === url ? running.forceOcr : mode === "force" || mode === "failed");
  // Two calls for the same work share one job. With another forceOcr a new job takes its place,
  // and the old one finds itself no longer current.
  if (running?.url === url && running.forceOcr === forceOcr) return running.promise;

  const job: Job = { url, forceOcr, promise: Promise.resolve() };
  // Entered before the work begins, because isCurrent looks for this very object. The promise is
  // filled in right after.
  jobs.set(key, job);
  job.promise = work(pdfZib, job).finally(() => {
    // A newer job may have taken the place meanwhile, and must stay there.
    if (jobs.get(key) === job) jobs.delete(key);
  });
  return job.promise;
}

/** Also until one has ended that fails. */
export async function waitForPdfOcr(pdfZib: ZibObject): Promise<void> {
  await looks.get(keyOf(pdfZib))?.catch(() => undefined);
  // Looked up only after the wait above, since a job may have begun during it.
  await jobs.get(keyOf(pdfZib))?.promise.catch(() => undefined);
}

async function work(pdfZib: ZibObject, job: Job): Promise<void> {
  // False once another job or a restore took its place, another knowledge base was opened, or the
  // note got another file.
  const isCurrent = () =>
    jobs.get(keyOf(pdfZib)) === job && currentKnowledgeBaseId() === pdfZib.owner && readSlot(pdfZib, "URL") === job.url;
  try {
    // The first original is kept: if a copy b.pdf made from a.pdf is recognised again, a.pdf
    // remains the one to go back to. The request is stored before the upload, so that the next
    // opening can resume it.
    await writeSlots(pdfZib, {
      URLBeforeOCR: readSlot(pdfZib, "URLBeforeOCR") || job.url,
      OCRRequestStatus: `${job.forceOcr ? "force" : "auto"}:${job.url}`,
    });
    setStatus(pdfZib._id, "started");
    const cloudUrl = await copyInCloud(pdfZib, job.url);
    const input = { url: cloudUrl, forceOcr: job.forceOcr };
    const { resultUrl } = await runLongPollingJob<{ resultUrl: string }>(LongPollingJobKind.PdfOcr, input, {
      onProgress: (progress) => {
        // Progress that is not a number counts as 0. Late reports of a replaced job are dropped,
        // or they would overwrite the status of the new one.
        if (isCurrent()) statusByZib.set(pdfZib._id, { status: "started", progress: Number(progress) || 0 });
      },
    });
    // The recognition may have taken long, and a result for an earlier file must not be stored.
    if (!isCurrent()) return;
    setStatus(pdfZib._id, "reuploading");
    const stored = await keepResult(await downloadAndUploadOnServer(resultUrl), pdfZib.owner);
    if (!isCurrent()) return;
    // From here on isCurrent is false, since URL no longer holds the address of the job. Nothing
    // after this line may rely on it.
    await writeSlots(pdfZib, { URL: stored, DidOCR: "true", HasNoTextLayer: "false", OCRRequestStatus: "" });
    setStatus(pdfZib._id, "completed");
  } catch (error) {
    // A replaced job ends without an error even if it failed: its callers see it as done.
    if (!isCurrent()) return;
    // This mark keeps the next opening from trying again by itself.
    await writeSlots(pdfZib, { OCRRequestStatus: `failed:${job.url}` });
    setStatus(pdfZib._id, "failed");
    throw withPlainWords(error);
  }
}

/** Only the desktop has the file: the backend needs one of its own. */
async function copyInCloud(pdfZib: ZibObject, url: string): Promise<string> {
  // An address that names no stored file is handed to the backend as it is.
  if (nameOfStoredFile(url) === undefined) return url;
  if (!(await isFileWithinReach(url, pdfZib.owner))) {
    const text = "Could not upload the original PDF for OCR. Please check that the file is available and try again.";
    throw new Error(translate(text));
  }
  const file = await readStoredFile(url, pdfZib.owner);
  const names = { fileName: nameOfStoredFile(url)!, fileType: "application/pdf", route: UploadRoute.UploadPDF };
  const address = await sendFile(file, [pdfZib], names);
  // No address means that the file was not sent, and the user is told the reason.
  if (!address) throw new Error(whyFileStays([pdfZib]));
  return address;
}

/** The backend keeps what a job has made for a short time only. */
async function downloadAndUploadOnServer(externalUrl: string): Promise<string> {
  const schema = z.object({ url: z.string() });
  const data = { externalUrl };
  return (await callServerApi("/files/download_and_upload_on_server", { method: "POST", data, schema })).url;
}

async function keepResult(url: string, knowledgeBaseId: string): Promise<string> {
  try {
    const { data } = await ipcFetchHttpFile(url);
    // Stored under the owner of the PDF, which the caller passes, not under whatever is open by
    // now.
    return await saveFile(
      new Blob([data as Uint8Array<ArrayBuffer>], { type: "application/pdf" }),
      "pdf",
      knowledgeBaseId,
    );
  } catch (cause) {
    const text = "OCR finished, but we could not save the processed PDF. Please try again.";
    throw new Error(translate(text), { cause });
  }
}

type ReadPageTexts = (options: { untilText: boolean }) => Promise<string[]>;

/** On opening: goes on with what was interrupted, or begins where the PDF needs it. */
export async function startOcrIfNeeded(pdfZib: ZibObject, readPageTexts: ReadPageTexts): Promise<void> {
  const look = lookWhetherNeeded(pdfZib, readPageTexts);
  // Set before the first wait, so that waitForPdfOcr finds the look as soon as the PDF opens.
  looks.set(keyOf(pdfZib), look);
  await look;
}

async function lookWhetherNeeded(pdfZib: ZibObject, readPageTexts: ReadPageTexts): Promise<void> {
  // Without the graph, nobody knows whether it stands below something private.
  await pdfZib.getTinyGraphAsync();
  const url = readSlot(pdfZib, "URL");
  // A job on this file goes on through closing and opening, and its status must not be reset.
  if (jobs.get(keyOf(pdfZib))?.url === url) return;
  setStatus(pdfZib._id, "not_started");
  const mode = currentRequest(pdfZib);
  if (mode === "failed") {
    // The status is only kept in memory, so it is set again from the stored mark.
    setStatus(pdfZib._id, "failed");
    return;
  }
  // A PDF without text says so also where nobody can recognise it.
  const isKnown = readSlot(pdfZib, "HasNoTextLayer") !== "";
  // A stored request stays in its slot and is taken up at an opening where recognition is
  // possible.
  if (!isOffered(pdfZib) && (mode || isKnown)) return;
  try {
    if (mode) {
      // The mode is passed on explicitly, so that "auto" means false here and nothing is derived
      // again.
      await runPdfOcr(pdfZib, { forceOcr: mode === "force" });
      return;
    }
    // Where nothing can be recognised, it is only noted whether there is any text.
    const pageTexts = await readPageTexts({ untilText: !isOffered(pdfZib) });
    // The file may have been replaced while its pages were read, and the old texts say nothing
    // about the new one.
    if (readSlot(pdfZib, "URL") !== url) return;
    const { hasNoTextLayer, run } = ocrNeedOf(pageTexts, readSlot(pdfZib, "HasNoTextLayer") === "true");
    // Both "true" and "false" differ from the empty slot, so the answer counts as known from now
    // on.
    await writeSlots(pdfZib, { HasNoTextLayer: String(hasNoTextLayer) });
    // A file that was recognised once is not sent again by itself, even if its text still looks
    // poor.
    if (readSlot(pdfZib, "DidOCR") === "true") setStatus(pdfZib._id, "completed");
    else if (run && isOffered(pdfZib)) await runPdfOcr(pdfZib, run);
  } catch (error) {
    // It was closed before its pages were read: the next opening looks again.
    if (error instanceof DrawingCanvasPDFRasterWorkerDestroyedError) return;
    // Only logged: the PDF can be read without recognised text, so opening it goes on.
    console.error("Error running PDF OCR:", error);
  }
}

/** Before a PDF that has text is replaced by a copy. */
export function confirmReplaceWithOcrCopy(): Promise<boolean> {
  const text =
    "This PDF already has a text layer. Running OCR will replace the file with a larger scanned version. Highlights and references will be kept, and you can restore the original later.";
  return confirmUser(translate(text), {
    title: translate("Replace this PDF with an OCR copy?"),
    acceptButtonLabel: translate("Run OCR"),
  });
}

/** False when there is nothing to go back to. */
export async function restoreOriginalPdf(pdfZib: ZibObject): Promise<boolean> {
  if (!hasOriginalBeforeOcr(pdfZib)) return false;
  // Taken out before the write, so that a job still running cannot put its copy over the original.
  jobs.delete(keyOf(pdfZib));
  // DidOCR stays as it is. If it is "true", the next opening does not begin to recognise the
  // restored file by itself.
  await writeSlots(pdfZib, { OCRRequestStatus: "", URL: readSlot(pdfZib, "URLBeforeOCR") });
  return true;
}

class PdfOcrError extends Error {
  override readonly name = "PdfOcrError";
}

/** Support has mended the file. */
export async function replacePdfAfterSupportUpload(zibId: string, expectedUrl: string, newUrl: string): Promise<void> {
  const pdfZib = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(zibId);
  // The upload took time: if the note holds another file by now, replacing it would lose that one.
  if (!pdfZib || readSlot(pdfZib, "URL") !== expectedUrl) {
    throw new PdfOcrError("The PDF changed during upload. Please run the support ticket again.");
  }
  jobs.delete(keyOf(pdfZib));
  const info = pdfZib.getExtraDrawingInfo();
  // The old information is spread last, so an address recorded by an earlier replacement wins and
  // the first original stays known.
  await pdfZib.setExtraDrawingInfo({ recoveryReplacedOriginalURL: expectedUrl, ...info });
  await writeSlots(pdfZib, { OCRRequestStatus: "", DidOCR: "true", URL: newUrl });
}

/**
 * With the owner in the key, equal ids in two knowledge bases don't share a job.
 */
const keyOf = ({ owner, _id }: ZibObject) => `${owner}:${_id}`;

/** Of a PDF that lies on the web, the backend would get the address. */
const isOffered = (pdfZib: ZibObject) =>
  !whyFileStays([pdfZib]) &&
  Tracker.nonreactive(() => isBackendInReach() && !isSignedOut() && enableAIFeatures(AiFeature.PDFOCR));

/** Tells the user why text cannot be recognised now, and answers that. Nothing where it can be. */
export function tellOcrRefusal(pdfZib: ZibObject): string | undefined {
  if (isOffered(pdfZib)) return undefined;
  // Read without tracking, so that a caller within an autorun doesn't run again when the account
  // or settings change.
  const { message, options } = Tracker.nonreactive(() => reasonForRefusal(pdfZib));
  toast.error(message, options);
  return message;
}

function refuseWhereNotPossible(pdfZib: ZibObject): void {
  const message = tellOcrRefusal(pdfZib);
  if (message === undefined) return;
  console.warn("Not running OCR");
  throw new DomainError({ statusCode: 400, code: "not_running_ocr", message, ignoreSentry: true });
}

function reasonForRefusal(pdfZib: ZibObject): { message: string; options?: Parameters<typeof toast.error>[1] } {
  // Called only when recognition is not offered. The order matters, since later answers rest on
  // the earlier ones having been ruled out.
  if (!backendBaseUrl) return { message: translate("Recognizing text needs a server, and none is set up.") };
  const reason = whyFileStays([pdfZib]);
  if (reason) return { message: reason };
  if (isSignedOut()) return { message: translate("Log in to use OCR") };
  // The file may be sent, the user is logged in and the feature is on, so only the connection is
  // left as the reason.
  if (enableAIFeatures(AiFeature.PDFOCR)) {
    return { message: translate("No internet connection. Please check your connection and try again.") };
  }
  // Without an argument it asks about AI features as a whole. Only if those are on is this one
  // feature the cause.
  if (!enableAIFeatures()) return { message: translate("AI features are disabled in your settings.") };
  return {
    message: translate("You have disabled the OCR feature in your AI settings. Please enable it to use OCR."),
    options: getAiFeatureNoticeToastOptions(AiFeature.PDFOCR),
  };
}

function withPlainWords(error: unknown): unknown {
  if (!(error instanceof DomainError)) return error;
  // The same error goes on with another message, so callers can still tell it by its code.
  if (error.code === "PDF_OCR_DOWNLOAD_FAILED") error.message = translate("Could not download the PDF.");
  if (error.code === "PDF_OCR_FAILED") {
    const text = "OCR couldn't read this PDF. Try again, or upload a different copy of the file.";
    error.message = translate(text);
  }
  return error;
}
