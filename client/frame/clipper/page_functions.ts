import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText } from "#client/records/rich_text.ts";
import type { ClippedPage } from "./clipped_pages.ts";

export interface PageFunctionRequest {
  function: string;
  data?: unknown;
  /** The reply has it too. */
  messageId?: unknown;
  /** True in replies. */
  return?: boolean;
}

/** What leaves the window of a note. */
interface ClippedNote {
  _id: string;
  key?: RichText | null;
  value?: RichText | null;
}

type PageFunction = (data: any) => Promise<ClippedNote>;

const load = () => import("./clipped_pages.ts");
const noteOf = ({ _id, key, value }: ZibObject): ClippedNote => ({ _id, key, value });

/** What another page may ask of this one, by name. A map: a plain record has names that nobody gave it. */
const pageFunctions: ReadonlyMap<string, PageFunction> = new Map<string, PageFunction>([
  [
    "getOrCreatePageDocument",
    async (page: ClippedPage) => noteOf(await (await load()).getClippedPage(page, { isTagged: true })),
  ],
  [
    "createChildZibWithText",
    async ({ parentId, key, value }: { parentId: string; key?: string; value?: string }) =>
      noteOf(await (await load()).createChildZibWithText(parentId, key, value)),
  ],
]);

type Requester = Pick<MessageEvent, "data" | "origin"> & {
  source: { postMessage(message: unknown, options: { targetOrigin: string }): void } | null;
};

/** Answers pages of this host and browser extensions, one after the other. Nobody else, and nobody without a reason, gets a reply. */
export async function messageHandler({ data, origin, source }: Requester, functions = pageFunctions): Promise<void> {
  const request = data as PageFunctionRequest | null | undefined;
  const run = typeof request?.function === "string" && !request.return && functions.get(request.function);
  if (!run || !isTrusted(origin)) return;
  const { clipperRequestLock } = await load();
  await clipperRequestLock(async () => {
    console.log("messageHandler", request.function);
    const value = await run(request.data);
    source?.postMessage({ messageId: request.messageId, value, return: true }, { targetOrigin: origin });
  });
}

function isTrusted(origin: string): boolean {
  return origin.startsWith("chrome-extension://") || URL.parse(origin)?.host === location.host;
}
