/*
 * Draws the tree of AI features as one flat list, indented by depth. The boxes keep no state: a
 * click passes the affected features up, they are stored, and the reactive read of the
 * switched-off ones redraws the list. That way a click on a group also shows in the boxes below
 * it, and the other way round.
 */
import { type ReactElement, useEffect, useRef } from "react";
import { translate } from "#client/runtime/translate.ts";
import {
  type AiFeatureDefinition,
  aiFeaturesAbove,
  alwaysOnAiFeatureReasons,
  iterateAiFeatureDefinitions,
} from "#client/settings/ai_feature_tree.ts";
import {
  type AiFeature,
  clearServerAiSettingsCache,
  isAlwaysOnAiFeature,
  storeAiFeaturesEnabled,
} from "#client/settings/ai_features.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";

/** Each feature with a box. What is switched counts at once; the server hears of all together when the settings are left. */
export function AiFeatureSwitches(): ReactElement {
  const disabled = useReactive(() => UserDataStore.disabledAiFeatures.get(), [], "AiFeatureSwitches");
  // A ref and not state: the cleanup below is created once, at the first drawing, and would see a
  // state value only as it was then.
  const hasChanged = useRef(false);
  // With the empty dependency list the returned function runs when the list is taken off the
  // screen, not between two drawings.
  useEffect(
    () => () => {
      // The server hears of it with the next exchange at the latest.
      if (hasChanged.current) clearServerAiSettingsCache().catch(() => {});
    },
    [],
  );
  return (
    <ul className="flex w-full flex-col text-ui">
      {[...iterateAiFeatureDefinitions()].map(({ definition, depth }) => (
        <li
          key={definition.feature}
          className={`flex items-center justify-between border-b px-4 py-1.5 last:border-b-0 ${depth === 1 ? "font-medium" : ""}`}
          style={{ paddingInlineStart: `${depth}rem` }}
        >
          <span className="truncate">{definition.name}</span>
          <FeatureBox
            definition={definition}
            disabled={disabled}
            onChange={(features, isOn) => {
              // Marked before the storing begins, which nobody waits for, so that leaving right
              // after a click still counts.
              hasChanged.current = true;
              void storeAiFeaturesEnabled(features, isOn);
            }}
          />
        </li>
      ))}
    </ul>
  );
}

interface FeatureBoxProps {
  definition: AiFeatureDefinition;
  disabled: readonly string[];
  /**
   * Gets all features that one click switches, in a single call, with the state they all take on.
   */
  onChange(features: readonly AiFeature[], isOn: boolean): void;
}

/**
 * The box stands for the feature and what can be switched below it. Take a group with two
 * children, one of them disabled: 2 of 3 are on, so the box is partial, and a click turns on all 3
 * and those above. With 3 of 3 on, a click turns off these 3 and leaves those above alone.
 */
function FeatureBox({ definition, disabled, onChange }: FeatureBoxProps): ReactElement {
  const isAlwaysOn = isAlwaysOnAiFeature(definition.feature);
  const features = switchedWith(definition);
  const enabled = features.filter((feature) => !disabled.includes(feature)).length;
  // For a feature that is always on the list is empty, and 0 of 0 counts as all. Its box is
  // therefore checked by isAlwaysOn and not by the count.
  const isAllOn = enabled === features.length;
  const input = (
    <Checkbox
      aria-label={definition.name}
      checked={isAlwaysOn || enabled > 0}
      isPartial={enabled > 0 && !isAllOn}
      disabled={isAlwaysOn}
      onChange={() => onChange(isAllOn ? features : [...aiFeaturesAbove(definition.feature), ...features], !isAllOn)}
    />
  );
  const reason = alwaysOnAiFeatureReasons()[definition.feature] ?? translate("This belongs to other features.");
  return isAlwaysOn ? <Tooltip label={reason}>{input}</Tooltip> : input;
}

/** A group has a feature of its own, beside all below it. */
function switchedWith({ feature, children = [] }: AiFeatureDefinition): AiFeature[] {
  // A feature that is always on drops out with everything below it, so it can't keep a group
  // partial. A group a with b, always on, and c gives a and c.
  return isAlwaysOnAiFeature(feature) ? [] : [feature, ...children.flatMap(switchedWith)];
}
