import { service } from "#libs/shared/service.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_forms.ts";

/** Fetches a large knowledge base as a whole. While nobody fills it, every first download is an ordinary exchange. */
// Filled nowhere
export const bulkDownloader = service<{
  download(
    owner: KnowledgeBaseId,
    databaseName: string,
    isAlreadyDone: () => Promise<boolean>,
  ): Promise<"finished" | "aborted" | "need_to_upgrade">;
}>("bulkDownloader");
