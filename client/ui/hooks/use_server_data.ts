import { createContext, useContext } from "react";

/** What a server knew when it drew the page, so that the page need not ask again. */
export interface ServerData {
  communityV2Page?: { kind: string; data: unknown };
  teamMembers?: readonly { sorting_index: number; [field: string]: unknown }[];
}

const nothing: ServerData = {};

/** Filled by a server that draws. */
export const ServerDataContext = createContext<ServerData>(nothing);

/** In the browser, what the server has written into the document. */
export function useServerData(): ServerData {
  const given = useContext(ServerDataContext);
  if (Object.keys(given).length > 0 || typeof window === "undefined") return given;
  return (window as { __SERVER_DATA__?: ServerData }).__SERVER_DATA__ ?? nothing;
}

/** What the server has drawn a community page of this kind with. */
export function useCommunityV2PageData(kind: string): unknown {
  const { communityV2Page } = useContext(ServerDataContext);
  return communityV2Page?.kind === kind ? communityV2Page.data : undefined;
}

/** As JSON that can stand in a script of the document: nothing in it ends that script. */
export function toScriptSafeJson(value: unknown): string {
  return JSON.stringify(value)
    .replaceAll("<", "\\u003C")
    .replaceAll("\u2028", "\\u2028")
    .replaceAll("\u2029", "\\u2029");
}
