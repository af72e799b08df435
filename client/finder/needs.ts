import { service } from "#libs/shared/service.ts";

/** The documents that the window shows now, the one in use first. */
export const openDocuments = service<{ ids(): readonly string[] }>("openDocuments", { ids: () => [] });
