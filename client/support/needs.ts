import { service } from "#libs/shared/service.ts";

/** What support asks of other features. */
// Filled in client/start/page_services.ts
export const supportSources = service<{
  /** The whole document as a file. */
  exportDocument?(zibId: string, knowledgeBaseId: string): Promise<File>;
  /** The address under which support can read how the application is. */
  uploadDebugInfo?(): Promise<string | undefined>;
}>("supportSources", {});
