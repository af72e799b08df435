import { service } from "#libs/shared/service.ts";

/** Where the focused text is edited. */
export const focusedEditor = service<{
  /** Takes the note's text anew, over what the editor has of its own. */
  refresh(zibId: string): void;
}>("focusedEditor", { refresh() {} });
