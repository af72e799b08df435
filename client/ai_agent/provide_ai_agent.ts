/*
 * Connects the chat to the editor, with three commands and a provider that turns selected text
 * into a quote for it; both take isAiTutorEnabled as a function, so that the setting can be asked
 * anew rather than fixed at start-up.
 */
import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { selectionTalks } from "#client/editor/line/needs.ts";
import { isAiTutorEnabled } from "#client/settings/ai_features.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { provide } from "#libs/shared/service.ts";
import {
  openAIChatFullScreen,
  openAIChatWithQuotedSelection,
  openNewAIChat,
  toggleAIChatInRightSidebar,
} from "./open_chat.ts";

/** Called once, at start-up. Without a server nothing of the chat is there. */
export function provideAiAgent(): void {
  if (!backendBaseUrl) return;
  addCommands({
    aiChat: { action: { isOffered: isAiTutorEnabled, run: toggleAIChatInRightSidebar } },
    newAiChat: { action: { isOffered: isAiTutorEnabled, run: openNewAIChat } },
    aiTutorFullScreen: { action: { isOffered: isAiTutorEnabled, run: openAIChatFullScreen } },
  });
  provide(selectionTalks, {
    enableAIFeatures: isAiTutorEnabled,
    async askAboutSelection(selected) {
      // Loaded only when somebody asks, which keeps the import out of start-up.
      const { readSharedWords } = await import("#client/editor/note_views/shared_notes.ts");
      const { words } = readSharedWords(selected);
      // A selection without words leaves the chat as it is.
      if (words) openAIChatWithQuotedSelection(words);
    },
  });
}
