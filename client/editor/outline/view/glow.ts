import { FastSession } from "#client/settings/fast_session.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";

/** The next line that gets the caret lights up: the user has come from elsewhere and must find it. */
export function markLineToShow(portalId: string, zibId: string): void {
  FastSession.activeClickReferenceGlowAnchor.set({ portalId, zibId });
}

/** Answers whether the line is the one that somebody has jumped to. It is so once. */
export function takeLineToShow({ portalId, zibId }: EditorTreeNode): boolean {
  const anchor = FastSession.activeClickReferenceGlowAnchor.getNonReactive();
  if (anchor?.zibId !== zibId || anchor?.portalId !== portalId) return false;
  FastSession.activeClickReferenceGlowAnchor.set(undefined);
  return true;
}

export function lightUp(line: HTMLElement): void {
  line.classList.add("is-lit");
  line.addEventListener("animationend", () => line.classList.remove("is-lit"), { once: true });
}
