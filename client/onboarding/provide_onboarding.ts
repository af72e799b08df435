/*
 * Adds the command that opens the tutorials page. The pages are looked up when the command runs,
 * not when it is added.
 */
import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { pages } from "#client/model/decks/needs.ts";

export function provideOnboarding(): void {
  addCommands({
    tutorials: {
      row: {
        name: "Tutorials",
        category: "Navigate",
        quickCode: "",
        when: "always",
        keywords: "help learn how to try examples guide first steps",
        isOmnibarOnly: true,
      },
      action: { run: () => pages().open("Tutorials", {}) },
    },
  });
}
