import { FastSession } from "#client/settings/fast_session.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { router } from "#client/window/routes/page_router.ts";
import { phoneShell } from "./shell.ts";

/* The shell shows either its own screens or this page. */

/** Where the shell goes when it takes over. */
let returnRoute: string | undefined;
/** A sheet is closing whose end must not lead away from what comes next. */
let isBlocked = false;

export const rememberNativeReturnRoute = (route: string): void => void (returnRoute = route);
const clearNativeReturnRoute = (): void => void (returnRoute = undefined);
export const blockNativeSwitchFromSheet = (value: boolean): void => void (isBlocked = value);

/** Answers whether the switch was blocked, and lets the next one pass. */
function consumeNativeSwitchBlock(): boolean {
  const wasBlocked = isBlocked;
  isBlocked = false;
  return wasBlocked;
}

/** Screens that the shell has too. */
const isNativeHomeRoute = (name: string | undefined): boolean =>
  ["MobileHome", "NativeFlashcardsHome", "Flashcards.home"].includes(name ?? "");

/** With `requireNativeRoute` only from a screen that the shell has too. */
async function switchToNativeAndNotifyKB({ requireNativeRoute = false } = {}): Promise<void> {
  const shell = phoneShell();
  const isAway = FastSession.switchingKnowledgebase.getNonReactive();
  if (!shell.isConnected() || isAway || (requireNativeRoute && consumeNativeSwitchBlock())) return;
  const route = returnRoute;
  clearNativeReturnRoute();
  if (route) await shell.navigateNativeToRoute(route);
  if (requireNativeRoute && !isNativeHomeRoute(router.current().name)) return;
  await shell.showView("native");
  await shell.pushToNative("nativeViewShown", { kbId: currentKnowledgeBaseId() });
}

/** The shell has a better screen for this place. */
export async function showHomeOfShell(route: "home" | "flashcard_home"): Promise<void> {
  if (!phoneShell().isConnected()) return;
  clearNativeReturnRoute();
  await phoneShell().navigateNativeToRoute(route);
  await switchToNativeAndNotifyKB({ requireNativeRoute: true });
}

const LONGEST_WAIT_MS = 5000;

/** So that the page is not shown before its document is. */
export async function waitForDocumentVisible(documentId: string): Promise<void> {
  const giveUpAt = performance.now() + LONGEST_WAIT_MS;
  const isVisible = () =>
    document
      .querySelector(`[data-document-id="${CSS.escape(documentId)}"]`)
      ?.checkVisibility({ opacityProperty: true });
  while (!isVisible()) {
    if (performance.now() > giveUpAt) {
      console.warn(`Timed out waiting for document ${documentId} to become visible`);
      return;
    }
    await new Promise(requestAnimationFrame);
  }
}
