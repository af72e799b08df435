/*
 * Makes the debug report and brings it to the clipboard, by way of the backend where there is one.
 * Each stage has its own way out: a report that fails is replaced by a short one, a refused upload
 * leads to copying the text, and a clipboard that refuses ends in an error notice. The steps go to
 * the in-memory log with their timing. The other two exports are shorter paths: one uploads
 * without copying, the other copies the active jobs without uploading.
 */
import { PersistedLogs } from "#client/diagnostics/persisted_logs.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { AppVersion, SourceRevision } from "#libs/shared/app_version.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { redactDebugInfo, withoutTitles } from "#libs/shared/redaction.ts";
import { debugInfo, jobsDebugInfo } from "./debug_info.ts";
import { type UploadResult, uploadDebugInfoAndGetResult } from "./report_upload.ts";

/** Each notice takes the place of the one before. */
const NOTICE = { id: "copyDebugInfo" };

/** Puts the report on the clipboard: its address where a backend has taken it, else the text. */
export async function copyDebugInfo(): Promise<void> {
  // Each step is timed from here and not from the step before, so the length of an upload is the
  // difference between its two entries.
  const startedAt = Date.now();
  const log = (step: string, success?: boolean) =>
    PersistedLogs.addInMemoryLog("debug_info_copy", step, { elapsedMs: Date.now() - startedAt, success });
  log("collection-start");
  toast.info(translate("Copying…"), NOTICE);
  let collectHadError = false;
  // The failure is turned into a text here, so that the upload and the clipboard still have
  // something to carry. The flag keeps the fact for the log.
  const text = await debugInfo().catch((error) => {
    console.error("debugInfo() failed; using fallback body", error);
    collectHadError = true;
    return fallbackDebugInfo(error);
  });
  log("collection-finished", !collectHadError);
  console.log(text);
  // Without a backend this stays undefined, and the check of upload?.ok below then chooses the
  // text.
  const upload = backendBaseUrl ? await uploadLogged(text, log) : undefined;
  log("clipboard-start");
  try {
    if (upload?.ok) {
      // When the address cannot be written, the full text is tried once. If that is refused too,
      // the outer catch reports it.
      await navigator.clipboard.writeText(upload.viewerUrl).catch(() => {
        log("clipboard-fallback");
        return navigator.clipboard.writeText(text);
      });
    } else await navigator.clipboard.writeText(text);
  } catch (error) {
    log("clipboard-finished", false);
    const errorMessage = messageOf(error);
    console.error("copyDebugInfo clipboard failed", errorMessage, { collectHadError });
    return void toast.error(translate("Failed to copy debug info: {{errorMessage}}", { errorMessage }), NOTICE);
  }
  log("clipboard-finished", true);
  toast.success(translate("Copied debug info, please send it to support!"), NOTICE);
}

/**
 * A refused upload comes back as a result and not as an exception, so the caller can go on with
 * the text.
 */
async function uploadLogged(text: string, log: (step: string, success?: boolean) => void): Promise<UploadResult> {
  log("upload-start");
  const upload = await uploadDebugInfoAndGetResult(text);
  log("upload-finished", upload.ok);
  if (!upload.ok) console.warn("uploadDebugInfo failed:", upload.reason);
  return upload;
}

/** Nothing when the upload has failed. */
export async function getDebugInfoUploadedURL(): Promise<string | undefined> {
  // There is no fallback body here: a report that fails rejects the promise, and only an upload
  // that is not ok gives undefined.
  const result = await uploadDebugInfoAndGetResult(await debugInfo());
  return result.ok ? result.viewerUrl : undefined;
}

/** When even the report fails, whoever helps still learns what was running. */
function fallbackDebugInfo(failure: unknown): string {
  // Anything can be thrown in JavaScript. What is no Error has no stack to read, and the filter
  // below then drops that line.
  const { stack } = failure instanceof Error ? failure : {};
  const lines = [
    "<FALLBACK_DEBUG_INFO>",
    `Version: ${AppVersion}`,
    `Hash: ${SourceRevision}`,
    `Time: ${Date.now()} ${new Date()}`,
    `KbId: ${currentKnowledgeBaseId()}`,
    `Route: ${withoutTitles(location.pathname)}`,
    `User agent: ${navigator.userAgent}`,
    `Full debugInfo() failed: ${failure}`,
    stack && `Stack:\n${stack}`,
    "</FALLBACK_DEBUG_INFO>",
  ];
  // Redaction comes last, over the joined text, so that it also covers the error's message and
  // stack.
  return redactDebugInfo(lines.filter(Boolean).join("\n"));
}

/**
 * The list is built without waiting, so the clipboard is the first thing awaited. Success and
 * failure share one notice id.
 */
export async function copyActiveJobsToClipboard(): Promise<void> {
  const notice = { id: "copied-active-jobs" };
  const text = jobsDebugInfo();
  console.log(text);
  try {
    await navigator.clipboard.writeText(text);
    toast.success(translate("Copied active jobs."), notice);
  } catch (error) {
    const errorMessage = messageOf(error);
    console.error("copyActiveJobsToClipboard failed", errorMessage);
    toast.error(translate("Failed to copy active jobs: {{errorMessage}}", { errorMessage }), notice);
  }
}
