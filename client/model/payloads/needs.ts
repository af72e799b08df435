import { service } from "#libs/shared/service.ts";

/** Files that the user has brought in, by the addresses under which texts show them. */
// Filled in client/editor/outline/provide_outline.ts
export const storedFiles = service<{
  /** Nothing for an address elsewhere. */
  nameOfUrl(url: string): string | undefined;
}>("storedFiles", { nameOfUrl: () => undefined });
