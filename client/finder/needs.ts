import { service } from "#libs/shared/service.ts";

/** The documents that the window shows now, the one in use first. */
// Filled in client/start/page_services.ts
export const openDocuments = service<{ ids(): readonly string[] }>("openDocuments", { ids: () => [] });

/** Those that it has shown before, the latest first. They may be open again. */
// Filled in client/start/editor.ts
export const leftDocuments = service<{ ids(): readonly string[] }>("leftDocuments", { ids: () => [] });
