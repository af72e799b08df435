/*
 * Decides which icon stands for a model and lists the models of the chat with their labels. The
 * logo and the list both take their icon from the same lookup by model ID, so a model looks alike
 * in both.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { AiModelChatgptIcon, AiModelClaudeIcon, AiModelGeminiIcon, SparklesOneIcon } from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";

export function iconOfModel(modelId: string): Icon {
  if (modelId === "kessaro_model" || modelId === "smart-balanced") return SparklesOneIcon;
  // Only the beginning of the ID counts. What matches nothing gets the ChatGPT icon, as
  // "smart-fast" and "crusoe/gpt-oss-120b" do.
  if (modelId.startsWith("claude")) return AiModelClaudeIcon;
  return modelId.startsWith("gemini") ? AiModelGeminiIcon : AiModelChatgptIcon;
}

export function AiModelLogo({ modelId, size = 14 }: { modelId: string; size?: number }): ReactElement {
  const ModelIcon = iconOfModel(modelId);
  return <ModelIcon size={size} className="shrink-0" />;
}

interface AgentModelChoice {
  value: string;
  label: string;
  Icon: Icon;
}

/** The models that the chat can talk with, as the user chooses among them. */
export function agentModelChoices(): AgentModelChoice[] {
  // Made at each call, so translate runs each time. The choices come in the order written here.
  const labels: Record<string, string> = {
    "smart-balanced": "Smart Balanced",
    "gpt-6.1-sol": "GPT-6.1 Sol",
    "claude-sonnet-5-5": "Sonnet 5.5",
    "claude-opus-5-5": "Opus 5.5",
    "gemini-4-carbon": translate("Gemini 4 Carbon"),
    "gpt-6.1-terra": "GPT-6.1 Terra",
    "gpt-6-luna": "GPT-6 Luna",
    "gemini-3.8-flash": translate("Gemini 3.8 Flash"),
    "gemini-4-hydrogen": translate("Gemini 4 Hydrogen"),
    "gemini-3.5-flash-lite": "Gemini 3.5 Flash Lite",
    "claude-haiku-5-5": translate("Claude Haiku 5.5"),
    "smart-fast": "Smart Fast",
    "crusoe/gpt-oss-120b": translate("GPT-oss-120b (Crusoe)"),
    "cerebras/gpt-oss-120b": "GPT-oss-120b (Cerebras)",
  };
  // A new prefix needs its case in iconOfModel, or it gets the fallback icon.
  return Object.entries(labels).map(([value, label]) => ({ value, label, Icon: iconOfModel(value) }));
}
