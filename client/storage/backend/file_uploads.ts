import { z } from "zod";
import { translate } from "#client/runtime/translate.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import { sendRequest, type TransportError } from "#libs/shared/http_request.ts";
import { isUserKnowledgeBase } from "../ids/knowledge_base_id.ts";
import { callServerApi, getAuthHeaders, joinServerUrl } from "./backend_request.ts";
import { SignInStore } from "./sign_in.ts";
import { sendRequestWithProgress, type UploadProgress } from "./upload_request.ts";

/** What is uploaded. It decides how large a file may be. */
export const UploadRoute = {
  Upload: "upload",
  UploadAudio: "upload_audio",
  UploadPDF: "upload_pdf",
  UploadRecordingMetadata: "upload_recording_metadata",
  UploadLectureRecording: "upload_lecture_recording",
  UploadScreenRecording: "upload_screen_recording",
  /** Without an account. */
  UploadLoggedOut: "upload_logged_out",
} as const;
export type UploadRoute = (typeof UploadRoute)[keyof typeof UploadRoute];

export interface UploadedFile {
  fileName: string;
  fileType: string;
  fileBytes: number;
  knowledgeBaseId: string;
  /** Takes the place of a file with this name. */
  forceFileName?: string;
}

/** Where a file can be put, and the address that it has from then on. One that is there already is not sent again. */
export type UploadPlace = z.infer<typeof uploadPlace>;
const uploadPlace = z.union([
  z.object({ url: z.string(), alreadyExists: z.literal(true) }),
  z.object({ url: z.string(), signedUrl: z.string(), alreadyExists: z.undefined().optional() }),
]);

/** A refusal has the `transportStatusCode` 413 for a file that is too large, 429 for too many and 400 for a file that is not taken. */
export function requestUploadPlace(route: UploadRoute, file: UploadedFile, signal?: AbortSignal): Promise<UploadPlace> {
  const ask = () => callServerApi(`/files/${route}`, { method: "POST", data: file, schema: uploadPlace, signal });
  return retryUploadRequest(ask, statusOf, { signal });
}

/** Puts a file where the backend keeps those of its kind, and returns its address there. */
export async function uploadFile(
  route: UploadRoute,
  file: Blob,
  names: Omit<UploadedFile, "fileType" | "fileBytes"> & { fileType?: string },
  signal?: AbortSignal,
): Promise<string> {
  const place = await requestUploadPlace(route, { fileType: file.type, fileBytes: file.size, ...names }, signal);
  if (!place.alreadyExists) await putFile(place, file, { signal });
  return place.url;
}

/** How an upload ended. */
export const UploadStatus = {
  UploadSuccess: "UploadSuccess",
  UploadSkippedTooLarge: "UploadSkippedTooLarge",
  UploadRateLimited: "UploadRateLimited",
  UploadInvalid: "UploadInvalid",
  UploadFailedNoInternetConnection: "UploadFailedNoInternetConnection",
  UploadFailedDoesntExistLocally: "UploadFailedDoesntExistLocally",
  UploadFailedWithError: "UploadFailedWithError",
} as const;
export type UploadStatus = (typeof UploadStatus)[keyof typeof UploadStatus];

export function statusOfFailedUpload(error: unknown): UploadStatus {
  const status = statusOf(error);
  if (status === 413) return UploadStatus.UploadSkippedTooLarge;
  if (status === 429) return UploadStatus.UploadRateLimited;
  if (status === 400) return UploadStatus.UploadInvalid;
  const isWithoutAnswer = error instanceof DomainError && error.code === "ERR_NETWORK";
  return isWithoutAnswer ? UploadStatus.UploadFailedNoInternetConnection : UploadStatus.UploadFailedWithError;
}

/** For people. */
export function getUploadStatusMessage(status: UploadStatus): string {
  switch (status) {
    case UploadStatus.UploadSkippedTooLarge:
      return translate("File too large");
    case UploadStatus.UploadRateLimited:
      return translate("Rate limited");
    case UploadStatus.UploadInvalid:
      return translate("Invalid file");
    case UploadStatus.UploadFailedNoInternetConnection:
      return translate("You're offline.");
    default:
      return translate("Failed to upload file");
  }
}

/** Where a file of the account lies that was uploaded under this name. Without an id, of the one that is signed in. */
export const addressOfUserFile = (fileName: string, userId = SignInStore.get()?.user._id): string =>
  joinServerUrl(`/user_files/${userId}/${encodeURIComponent(fileName)}`);

const memberList = z.looseObject({ users: z.array(z.looseObject({ userId: z.string() })) });

/** Who may have added a file of the knowledge base: it lies with them. The signed-in account comes first. */
export async function* uploadersOf(knowledgeBaseId: string): AsyncGenerator<string> {
  const own = SignInStore.get()?.user._id;
  if (!own) return;
  yield own;
  // The account's own one has the same id.
  if (knowledgeBaseId === own || !isUserKnowledgeBase(knowledgeBaseId)) return;
  const members = { method: "POST", data: { knowledgeBaseId }, schema: memberList } as const;
  for (const { userId } of (await callServerApi("/knowledgebases/members", members)).users) {
    if (userId !== own) yield userId;
  }
}

/** The address of an uploaded file of the knowledge base, whichever member has added it. */
export async function findUserFile(fileName: string, knowledgeBaseId: string): Promise<string | undefined> {
  for await (const userId of uploadersOf(knowledgeBaseId)) {
    const address = addressOfUserFile(fileName, userId);
    const { status } = await sendRequest(address, { method: "HEAD", ...getAuthHeaders() });
    if (status < 400) return address;
  }
  return undefined;
}

/** Without the token: the place is not the backend's own, and its address says enough. */
export async function putFile(
  { signedUrl }: { signedUrl: string },
  file: Blob,
  { signal, onProgress }: { signal?: AbortSignal; onProgress?(progress: UploadProgress): void } = {},
): Promise<void> {
  const options = { method: "PUT", data: file, headers: { "content-type": file.type }, signal } as const;
  await retryUploadRequest(
    async () => {
      const request = onProgress
        ? sendRequestWithProgress(signedUrl, options, onProgress)
        : sendRequest(signedUrl, options);
      const { status, data } = await request.catch((error: TransportError) => {
        throw new DomainError(500, error.code, error.message);
      });
      if (status < 400) return;
      const error = new DomainError(status, "UNKNOWN_ERROR", typeof data === "string" ? data : JSON.stringify(data));
      error.transportStatusCode = status;
      throw error;
    },
    statusOf,
    { signal },
  );
}

/** Tries once more where the failure may pass: there was no answer, or the other side has trouble. */
export async function retryUploadRequest<T>(
  request: () => Promise<T>,
  statusOfError: (error: unknown) => number | undefined,
  { signal, retryDelaysMs = [300] }: { signal?: AbortSignal; retryDelaysMs?: readonly number[] } = {},
): Promise<T> {
  for (let attempt = 0; ; attempt++) {
    try {
      return await request();
    } catch (error) {
      const status = statusOfError(error);
      const mayPass = status === undefined || status === 408 || status >= 500;
      if (signal?.aborted || !mayPass || attempt >= retryDelaysMs.length) throw error;
      console.warn("Retrying an upload request after a temporary failure", { httpStatus: status });
      await sleep(retryDelaysMs[attempt]!, signal);
    }
  }
}

const statusOf = (error: unknown) => (error instanceof DomainError ? error.transportStatusCode : undefined);
