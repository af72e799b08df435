import { service } from "#libs/shared/service.ts";

/** Shows a note beside the reference that the pointer is on. */
export const notePreview = service<{ show(reference: HTMLElement, zibId: string): void }>("notePreview");
