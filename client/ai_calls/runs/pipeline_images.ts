/*
 * Uploads a picture for a pipeline and returns the id that a run's input uses for it. Privacy is
 * settled first, then the picture is fetched and, if it is over the limit, encoded again in ever
 * smaller steps. A picture that cannot be re-encoded or never fits is logged and left out, while a
 * failed fetch or upload reaches the caller as an error.
 */
import { z } from "zod";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { type AboutNotes, isAnyPrivate, untilPrivacyIsKnown } from "../calls/may_use_ai.ts";
import { pipelinePath, requestFromPipeline } from "./pipeline_requests.ts";

const PROMPT_PIPELINE_IMAGE_LIMIT_BYTES = 3 * 1024 * 1024;

/** From large and fine to small and coarse, until it fits. */
const sizes = [
  { maxSide: 2048, quality: 0.85 },
  { maxSide: 1600, quality: 0.8 },
  { maxSide: 1200, quality: 0.75 },
  { maxSide: 900, quality: 0.7 },
  { maxSide: 640, quality: 0.6 },
];

export interface PipelineImage {
  bytes: ArrayBuffer;
  contentType: string;
}

/**
 * Sends a picture and answers the id that stands for it in the input of a run. Nothing for one that
 * cannot be made to fit, or comes from a private note.
 */
export async function uploadPipelineImage(
  pipelineId: string,
  address: string,
  about: AboutNotes,
  imageIndex: number,
  signal?: AbortSignal,
): Promise<string | undefined> {
  // Has to finish before the check below, which would otherwise decide on privacy that is not
  // known yet. Nothing is loaded or sent until both have passed.
  await untilPrivacyIsKnown(about);
  if (isAnyPrivate(about)) return undefined;
  const image = await loadPipelineImageBytes(address, imageIndex);
  if (!image) return undefined;
  // As a Blob the picture goes out as raw bytes with its own type; other data would be turned into
  // JSON.
  const data = new Blob([image.bytes], { type: image.contentType });
  const answer = await requestFromPipeline(pipelinePath(pipelineId, "images"), { data, signal });
  return z.object({ imageId: z.string() }).parse(answer).imageId;
}

async function loadPipelineImageBytes(address: string, imageIndex: number): Promise<PipelineImage | undefined> {
  const original = await (await fetch(address)).blob();
  // A picture within the limit keeps its bytes and format.
  let fitting: Blob | undefined = original;
  if (original.size > PROMPT_PIPELINE_IMAGE_LIMIT_BYTES) {
    const originalSize = original.size;
    try {
      fitting = await reencodeLargePipelineImage(original);
    } catch (error) {
      const message = messageOf(error);
      console.warn("[Prompt pipeline] Could not re-encode a large image", { imageIndex, originalSize, message });
      return undefined;
    }
    if (!fitting) {
      console.warn("[Prompt pipeline] Leaving out an image over the upload limit", { imageIndex, originalSize });
      return undefined;
    }
  }
  return { bytes: await fitting.arrayBuffer(), contentType: fitting.type || "image/png" };
}

async function reencodeLargePipelineImage(original: Blob): Promise<Blob | undefined> {
  const bitmap = await createImageBitmap(original);
  try {
    for (const { maxSide, quality } of sizes) {
      // Never enlarges. A picture of 4000 by 3000 gets the factor 0.512 first and becomes 2048 by
      // 1536; one of 1000 by 800 keeps its size for three steps and loses only quality.
      const scale = Math.min(1, maxSide / Math.max(bitmap.width, bitmap.height));
      const canvas = new OffscreenCanvas(Math.round(bitmap.width * scale), Math.round(bitmap.height * scale));
      const context = canvas.getContext("2d")!;
      // JPEG has no transparency, and would show black.
      context.fillStyle = "#fff";
      context.fillRect(0, 0, canvas.width, canvas.height);
      context.drawImage(bitmap, 0, 0, canvas.width, canvas.height);
      const encoded = await canvas.convertToBlob({ type: "image/jpeg", quality });
      if (encoded.size <= PROMPT_PIPELINE_IMAGE_LIMIT_BYTES) return encoded;
    }
  } finally {
    // Frees the decoded pixels, also after the early return and after an error.
    bitmap.close();
  }
}
