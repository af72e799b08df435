import type { StoredDocument } from "#client/records/document_fields.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { service } from "#libs/shared/service.ts";

/** Files that the user has brought in, by the addresses under which texts show them. */
// Filled in client/editor/outline/provide_outline.ts
export const storedFiles = service<{
  /** Nothing for an address elsewhere. */
  nameOfUrl(url: string): string | undefined;
}>("storedFiles", { nameOfUrl: () => undefined });

/** What was learnt from a source here, and is missing in what another device has sent. Only the heavy worker takes that in. */
// Filled in workers/heavy/main.ts
export const learnedHere = service<{ missingIn(own: StoredDocument, received: ChangeSet): ChangeSet | undefined }>(
  "learnedHere",
  { missingIn: () => undefined },
);
