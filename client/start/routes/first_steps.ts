import { firstSteps } from "#client/onboarding/needs.ts";
import { WelcomePage } from "#client/onboarding/welcome_page.tsx";
import { ZibbyOnboarding } from "#client/onboarding/zibby_onboarding.tsx";
import {
  areFirstStepsOver,
  onboardingSettings,
  pendingOnboardingRedirects,
} from "#client/pages/account/onboarding_state.ts";
import { getInterfaceLanguageCode } from "#client/runtime/translate.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { getKnowledgeBaseOrGuestForURL } from "#client/storage/ids/current_knowledge_base.ts";
import { changeLanguageAndRestart } from "#client/window/language/interface_language.ts";
import { browserInterfaceLanguage } from "#client/window/language/interface_languages.ts";
import { router } from "#client/window/routes/page_router.ts";
import { mount } from "#client/window/screen/mount.tsx";
import { provide } from "#libs/shared/service.ts";
import { areFirstStepsWanted } from "./required/prepare_onboarding.ts";

/** Another number begins them anew. The route may run again while somebody is in the middle. */
let attempt = 0;

/** It is a required page itself, so it must not ask whether one is required. */
export const showFirstSteps = (): void => mount(WelcomePage, { attempt });

export const showZibbyOnboarding = (): void => mount(ZibbyOnboarding, {});

provide(firstSteps, {
  areOver: areFirstStepsOver,
  areWanted: areFirstStepsWanted,
  complete: () => onboardingSettings.status.set("COMPLETED", NOT_FOR_UNDO),
  openNotes: () => leaveFor("Notes"),
  openDocument: (windowString) =>
    leaveFor("WithoutTabIdDocumentTree.show", { knowledgeBaseId: getKnowledgeBaseOrGuestForURL()!, windowString }),
  otherLanguage() {
    const language = shouldSuggestBrowserLanguage() ? browserInterfaceLanguage() : undefined;
    return language && { name: language.name, speak: async () => void (await changeLanguageAndRestart(language.code)) };
  },
  beginAnew() {
    // Skipped while the answer that leads here was being stored.
    if (areFirstStepsOver()) return;
    attempt++;
    router.redirect(router.pathFor("Dec2025OnboardingExperiment3"));
  },
});

function shouldSuggestBrowserLanguage(): boolean {
  return getInterfaceLanguageCode() === "en" && !navigator.language.toLowerCase().startsWith("en");
}

/** The redirect goes first: as long as it is due, every other page would lead back. */
function leaveFor(route: string, parameters?: Record<string, string>): void {
  pendingOnboardingRedirects.onboardingDec2025Experiment3.set(false);
  router.redirect(router.pathFor(route, parameters));
}
