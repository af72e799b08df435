import type { AiFeature } from "#client/settings/ai_features.ts";
import type { AiContext } from "./ai_context.ts";
import type { AboutNotes } from "./may_use_ai.ts";
import { type RpcReply, runRpcCallAsCurrentUser } from "./procedures.ts";

export interface ImageForTextRequest {
  /** What the picture is to show. */
  text: string;
  /** How it is looked for. "fast" takes what fits at first sight. */
  kind: string;
  /** Further texts, by which the backend checks whether a picture fits. */
  textToCheckAgainst?: string;
  terms?: readonly string[];
  question?: string;
  answer?: string;
}

/** Each has at least its address, and mostly who made it. */
export interface FoundImage extends Record<string, unknown> {
  url: string;
}

/** Why there is no picture. */
export interface ImageLookupNoResult {
  imageLookupStatus: number;
  imageLookupNoResult: "missing-body" | "missing-url" | "no-suitable-image" | "empty-url" | "invalid-url";
  /** How many were found, and declined. */
  imageLookupCandidateCount?: number;
}

interface LookupOptions {
  feature: AiFeature;
  /** The notes from which the texts come. */
  about: AboutNotes;
  signal?: AbortSignal;
  context?: AiContext;
  onNoResult?(reason: ImageLookupNoResult): void;
}

/** Pictures of the web that fit a text, the best one first. None when none fits. */
export async function getImagesForText(
  request: ImageForTextRequest,
  { context, onNoResult, ...options }: LookupOptions,
): Promise<FoundImage[]> {
  context?.addDebugInfo("Before run getImageForText", request);
  const reply = await runRpcCallAsCurrentUser({ ...options, name: "getImageFromText", body: { ...request } });
  context?.addDebugInfo("After run getImageForText", reply);
  const reason = whyNoImage(reply);
  if (reason) {
    onNoResult?.(reason);
    return [];
  }
  const { allResults, url } = reply.data;
  const found: FoundImage[] = (Array.isArray(allResults) ? allResults : []).filter((each) => isWebAddress(each?.url));
  const best = found.find((each) => each.url === url) ?? { url };
  return [best, ...found.filter((each) => each !== best)];
}

export function whyNoImage({ status, data }: RpcReply): ImageLookupNoResult | undefined {
  const count = Array.isArray(data?.allResults) ? data.allResults.length : undefined;
  const because = (imageLookupNoResult: ImageLookupNoResult["imageLookupNoResult"]) => ({
    imageLookupStatus: status,
    imageLookupNoResult,
    imageLookupCandidateCount: count,
  });
  if (!data) return because("missing-body");
  if (data.url === undefined) return because("missing-url");
  if (data.url === "") return because(status === 200 && data.selectionDeclined ? "no-suitable-image" : "empty-url");
  return isWebAddress(data.url) ? undefined : because("invalid-url");
}

const isWebAddress = (url: unknown) => typeof url === "string" && /^https?:/i.test(url);
