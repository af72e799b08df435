/*
 * Registers the practice screens, spoken answers and two settings panes with the shared
 * registries. The modules behind them are imported dynamically, so they load on first use and not
 * at start-up.
 */
import { translate } from "#client/runtime/translate.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { LabsFlaskIcon, LayersIcon } from "#client/ui/icons/icons.ts";
import { speechRecognition } from "#client/ui/needs.ts";
import { addSettings } from "#client/ui/registries/settings_rows.ts";
import { provide } from "#libs/shared/service.ts";
import { flashcardScreens } from "./needs.ts";
import { spokenAnswers } from "./practice/needs.ts";

/** For windows, once at start-up. */
export function provideQueue(): void {
  // The spread carries over the screens provided so far, and only FlashcardsHome is replaced.
  // Without it the other entries would be missing from the provided object.
  provide(flashcardScreens, {
    ...flashcardScreens(),
    FlashcardsHome: lazyComponent(
      async () => (await import("./overview/home/flashcards_home.tsx")).FlashcardsHome,
      null,
    ),
  });
  provide(spokenAnswers, {
    // Asked anew on each call, so a speech recogniser provided after this one still counts.
    isOffered: () => speechRecognition().listen !== undefined,
    listen: async (...heard) => (await import("./practice/tutor/heard_answer.ts")).hearAnswer(...heard),
  });
  addSettings({
    pane: "Queue",
    paneLook: {
      name: translate("Practice"),
      icon: LayersIcon,
      order: 40,
    },
    load: async () => (await import("./practice_settings.tsx")).practiceSettings(),
  });
  addSettings({
    pane: "Labs",
    paneLook: {
      name: translate("Labs"),
      icon: LabsFlaskIcon,
      order: 70,
    },
    load: async () => (await import("./look_settings.ts")).practiceLookSettings(),
  });
}
