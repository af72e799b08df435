import { z } from "zod";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { launchFacts } from "#libs/shared/launch_facts.ts";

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

/* What is no text must not get into a note. */
const clippedPage = z.object({ url: z.string(), title: z.string() });
const childTexts = z.object({ parentId: z.string(), key: z.string().optional(), value: z.string().optional() });

const load = () => import("./clipped_pages.ts");
const noteOf = ({ _id, key, value }: ZibObject): ClippedNote => ({ _id, key, value });

/** What another page may ask of this one, by name. A map: a plain record has names that nobody gave it. */
const pageFunctions: ReadonlyMap<string, PageFunction> = new Map<string, PageFunction>([
  [
    "getOrCreatePageDocument",
    async (data) => noteOf(await (await load()).getClippedPage(clippedPage.parse(data), { isTagged: true })),
  ],
  [
    "createChildZibWithText",
    async (data) => {
      const { parentId, key, value } = childTexts.parse(data);
      return noteOf(await (await load()).createChildZibWithText(parentId, key, value));
    },
  ],
]);

type Requester = Pick<MessageEvent, "data" | "origin"> & {
  source: { postMessage(message: unknown, options: { targetOrigin: string }): void } | null;
};

/** Answers pages of this host and browser extensions, one after the other. Nobody else, and nobody without a reason, gets a reply. */
export async function messageHandler(
  { data, origin, source }: Requester,
  functions = pageFunctions,
  extensions = launchFacts.clipperExtensions,
): Promise<void> {
  const request = data as PageFunctionRequest | null | undefined;
  const run = typeof request?.function === "string" && !request.return && functions.get(request.function);
  if (!run || !isTrusted(origin, extensions)) return;
  const { clipperRequestLock } = await load();
  await clipperRequestLock(async () => {
    console.log("messageHandler", request.function);
    const value = await run(request.data);
    source?.postMessage({ messageId: request.messageId, value, return: true }, { targetOrigin: origin });
  });
}

function isTrusted(origin: string, extensions: readonly string[]): boolean {
  const [, extension] = /^chrome-extension:\/\/([^/]+)/.exec(origin) ?? [];
  if (extension) return extensions.length === 0 || extensions.includes(extension);
  return URL.parse(origin)?.host === location.host;
}
