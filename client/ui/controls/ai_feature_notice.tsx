import type { ReactElement } from "react";
import { useTrackerReactive } from "#client/runtime/signals/tracker_hook.ts";
import { translate } from "#client/runtime/translate.ts";
import { findAiFeatureDefinition } from "#client/settings/ai_feature_tree.ts";
import { type AiFeature, enableAIFeatures, reEnableAiFeature } from "#client/settings/ai_features.ts";
import type { ToastOptions } from "../popups/toast.ts";
import { Button, type ButtonProps } from "./button.tsx";

interface ReEnableProps extends Pick<ButtonProps, "kind" | "size" | "className"> {
  feature: AiFeature;
  onEnabled?(): void;
}

/** Stands where a feature of AI would, while people have it switched off. */
export function ReEnableAiFeatureButton({ feature, size = "small", onEnabled, ...look }: ReEnableProps): ReactElement {
  const label = useTrackerReactive(() => labelFor(feature), [feature], "ReEnableAiFeatureButton");
  const enable = async () => {
    await switchOn(feature);
    onEnabled?.();
  };
  return (
    <Button {...look} size={size} data-test={`Re-enable AI Feature ${feature}`} onClick={() => void enable()}>
      {label}
    </Button>
  );
}

/** For the message that a feature is switched off: with it, the message can switch it on again. */
export function getAiFeatureNoticeToastOptions(
  feature: AiFeature,
  { toastId, autoClose }: { toastId?: string; autoClose?: ToastOptions["autoClose"] } = {},
): ToastOptions {
  return { id: toastId, autoClose, action: { label: labelFor(feature), run: () => void switchOn(feature) } };
}

function labelFor(feature: AiFeature): string {
  if (!enableAIFeatures()) return translate("Turn on AI features");
  const featureName = findAiFeatureDefinition(feature)?.name ?? "";
  return translate("Re-enable {{featureName}}", { featureName });
}

/** It is on as soon as that is stored here. The server hears of it with the next exchange at the latest. */
function switchOn(feature: AiFeature): Promise<void> {
  return reEnableAiFeature(feature).catch((error) => console.warn("The server has not heard of a feature", error));
}
