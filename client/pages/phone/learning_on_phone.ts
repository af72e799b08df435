/*
 * Fits the learning services to a phone, where a source takes the whole screen. It replaces some
 * members of services that already exist, provides the phone's own one, and adds pasted text to
 * the kinds of new documents. The source on screen is then found from the route before the earlier
 * way is asked.
 */
import { learningPlace, sourceOnScreen } from "#client/learning/needs.ts";
import { learningPhone } from "#client/learning/plan_screens/phone/needs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { PasteIcon } from "#client/ui/icons/icons.ts";
import { newDocumentKinds } from "#client/ui/registries/new_document_kinds.ts";
import { findZib } from "#client/window/looks/note_look.ts";
import { router } from "#client/window/routes/page_router.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { provide } from "#libs/shared/service.ts";
import { vibrateSuccess } from "./shell/device.ts";

/** Reactive. That of the screen for learning, which may have been opened from its notes. */
function sourceLearnt(): ZibObject | undefined {
  // "/mobile_learn/abc?x=1" gives "abc". Another path gives no match, and the empty array then
  // leaves the id undefined.
  const [, id] = /^\/mobile_learn\/([^/?]+)/.exec(router.current().path) ?? [];
  const zib = id ? findZib(id) : undefined;
  // The document itself comes first, so its sources count only if it is no source file, as with
  // notes.
  return zib && [zib, ...zib.getSources()].find((each) => each.isLearningSourceFile());
}

/** There is no room beside a source: learning from it has a screen of its own. */
export function provideLearningOnPhone(): void {
  // Taken out before the service is replaced: looked up later, it would be the new function, which
  // would call itself without end.
  const { current } = sourceOnScreen();
  provide(sourceOnScreen, { ...sourceOnScreen(), current: () => sourceLearnt() ?? current() });
  provide(learningPlace, {
    ...learningPlace(),
    open: async (zibId) => router.go("MobileLearn", { zibId }),
    close: () => router.back(),
  });
  provide(learningPhone, {
    async transcribe(recording) {
      const { recordedFilesOf } = await import("#client/audio/recording/recording_document.ts");
      const { recordingWords } = await import("#client/audio/needs.ts");
      const names = recordedFilesOf(recording).map(({ name }) => name);
      await recordingWords().writeDown?.(recording, names);
    },
    goHome: () => router.go("MobileHome"),
    vibrateSuccess,
  });
  // Has to stay below the services above, which are provided without a backend too.
  if (!backendBaseUrl) return;
  newDocumentKinds.add({
    getLabel: () => translate("Pasted Text"),
    icon: PasteIcon,
    // The dialog is loaded only when somebody asks for it.
    create: async () => (await import("#client/learning/plan_screens/phone/paste_text_dialog.tsx")).askForPastedText(),
  });
}
