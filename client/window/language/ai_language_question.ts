/*
 * Offers to let the language of AI follow a newly chosen interface language, and stores the new
 * one only when the user agrees.
 */
import { AiLanguages } from "#client/ai_calls/calls/ai_languages.ts";
import { getAiGenerationLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { translate } from "#client/runtime/translate.ts";
import { enableAIFeatures } from "#client/settings/ai_features.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { findInterfaceLanguage, platformLanguageCode } from "./interface_languages.ts";

/** Somebody who has chosen a language for AI and now takes another one for the interface may mean both. */
export async function askAboutAiLanguage(interfaceCode: string): Promise<void> {
  const current = AiLanguages.find(({ iso }) => iso === getAiGenerationLanguage());
  // "pt-br" is Portuguese to AI.
  const [iso] = platformLanguageCode(interfaceCode).split("-");
  // Four cases end without a question: AI is off, its present language is not in the list, it is
  // the new one already, or the list lacks the new one. With "pt" left of "pt-br" and AI writing
  // in "pt", nothing is asked. The last test also ensures that the code stored below is one from
  // the list.
  if (!enableAIFeatures() || !current || current.iso === iso || !AiLanguages.some((each) => each.iso === iso)) return;
  const isMeant = await confirmUser(
    translate(
      "When Kessaro AI writes content, it uses a separate setting to decide what language to write in. Do you also want to change the AI's language to match your new interface language?",
    ),
    {
      acceptButtonLabel: translate("Change AI responses to {{ newLanguageName }}", {
        newLanguageName: findInterfaceLanguage(interfaceCode)?.name ?? interfaceCode,
      }),
      cancelButtonLabel: translate("Keep AI responses in {{ currentAiLanguageName }}", {
        currentAiLanguageName: current.name,
      }),
    },
  );
  // Declining leaves the setting as it was.
  if (isMeant) await UserDataStore.overrideAiGenerationLanguage.set(iso, NOT_FOR_UNDO);
}
