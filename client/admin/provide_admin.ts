/*
 * Registers the commands by which staff reach their tools; both are offered in the omnibar only.
 */
import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { pages } from "#client/model/decks/needs.ts";
import { isMcatModerator } from "#client/settings/account/account_facts.ts";
import { isAdministrator } from "#client/settings/account/accounts.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";

/** The pages themselves ask for single rights (`screens.ts`). */
export function provideAdmin(): void {
  // The import inside run loads the code of the check only when somebody uses it.
  addCommands({
    checkCards: {
      row: {
        name: "Check Cards",
        category: "Debug",
        quickCode: "",
        when: "cards",
        keywords: "repair flashcards missing wrong count",
        isOmnibarOnly: true,
      },
      action: { run: async () => (await import("./tools/check_cards.ts")).checkCards() },
    },
  });
  // Without a backend the Admin command is never registered. The check of cards is added before
  // this return, so it doesn't depend on a backend.
  if (!backendBaseUrl) return;
  addCommands({
    admin: {
      row: {
        name: "Admin",
        category: "Navigate",
        quickCode: "",
        when: "always",
        keywords: "staff users support statistics moderation",
        isOmnibarOnly: true,
      },
      action: { isOffered: () => isAdministrator() || isMcatModerator(), run: () => pages().open("Admin", {}) },
    },
  });
}
