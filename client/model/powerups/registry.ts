import {
  BuiltInPowerupCode,
  builtInPowerupNames,
  builtInPowerupOptions,
  builtInPowerupSlots,
  type PowerupOptions,
  type PowerupSlotDefinition,
} from "#client/records/builtin_powerups.ts";
import { ReactiveMap } from "#client/runtime/signals/reactive_map.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { plainDefinitions } from "./plain_definitions.ts";

/**
 * Which powerups there are. Each page and worker fills its own registry and raises its own flag: whoever needs all
 * powerups waits for `registeredPowerupsFlag`. Codes come from plugins too, so lookups are maps, where no code can name
 * something inherited.
 */

/** What a built-in powerup or a plugin registers. */
export interface PowerupDefinition extends PowerupOptions {
  POWERUP_CODE: string;
  /** Translated. */
  POWERUP_NAME: string;
  POWERUP_SLOTS: Record<string, PowerupSlotDefinition>;
  canBeQueriedInSearchPortals?: boolean;
  makeInstancesReadOnly?: boolean;
  /** A view that explains the powerup. */
  renderExplanation?: () => unknown;
  /** The key by which instances are sorted among the children of a Zib. */
  overrideSortingKey?: (zib: any) => string | number;
}

export const registeredPowerupDefinitions = new Map<string, PowerupDefinition>();
export const powerupOptionsByCode = new Map<string, PowerupOptions>();
export const powerupNamesByCode = new Map<string, string>();
/** By `powerupSlotKey`. */
export const powerupSlotDefinitions = new Map<string, PowerupSlotDefinition>();
export const registeredPowerupsFlag = new WaitableFlag("registeredPowerups");

/** The Zibs whose texts are editable for now although their place would not allow it. */
export const temporaryForceMakeZibEditable = new ReactiveMap<string, boolean>("temporaryForceMakeZibEditable");

type OptionsListener = (options: ReadonlyMap<string, PowerupOptions>) => void;
const optionsListeners = new Set<OptionsListener>();

/** Fills the registry at start-up and says that it is complete. Plugins register theirs later. */
export function registerBuiltInPowerups(definitions: readonly PowerupDefinition[]): void {
  for (const [code, options] of builtInPowerupOptions) powerupOptionsByCode.set(code, options);
  for (const [code, name] of builtInPowerupNames) powerupNamesByCode.set(code, name);
  for (const [key, slot] of builtInPowerupSlots) powerupSlotDefinitions.set(key, slot);
  for (const definition of [...plainDefinitions(), ...definitions]) registerPowerup(definition);
  for (const listener of optionsListeners) listener(powerupOptionsByCode);
  registeredPowerupsFlag.set(true);
}

/** Replaces an earlier registration of the code. Slots that only the earlier one had stay known. */
export function registerPowerup(definition: PowerupDefinition): void {
  const code = definition.POWERUP_CODE;
  registeredPowerupDefinitions.set(code, definition);
  powerupOptionsByCode.set(code, optionsOf(definition));
  powerupNamesByCode.set(code, definition.POWERUP_NAME);
  for (const slot of Object.values(definition.POWERUP_SLOTS)) {
    powerupSlotDefinitions.set(powerupSlotKey(code, slot.code), slot);
  }
}

function optionsOf(definition: PowerupDefinition): PowerupOptions {
  return {
    allowImportFromArticle: definition.allowImportFromArticle,
    applyRecursively: definition.applyRecursively,
    canShowInstancesInBacklinks: definition.canShowInstancesInBacklinks,
    dontAllowMergingInstances: definition.dontAllowMergingInstances,
    dontChangeTagsOnMerge: definition.dontChangeTagsOnMerge,
    dontDisplayBullet: definition.dontDisplayBullet,
    dontShowAutomaticSearchPortals: definition.dontShowAutomaticSearchPortals,
    dontShowInHiddenChildrenLists: definition.dontShowInHiddenChildrenLists,
    hasPowerupZib: definition.hasPowerupZib,
    hideTagByDefault: definition.hideTagByDefault,
    onlyMoveTypeParentWhenMergeWithSibling: definition.onlyMoveTypeParentWhenMergeWithSibling,
    onlyProgrammaticTagging: definition.onlyProgrammaticTagging,
    singletonKeySlotCode: definition.singletonKeySlotCode,
  };
}

/** The listener hears the options now and again when registration is complete. */
export function subscribeToPowerupOptions(listener: OptionsListener): void {
  optionsListeners.add(listener);
  listener(powerupOptionsByCode);
}

export function clearPowerupRegistry(): void {
  registeredPowerupsFlag.set(false);
  for (const lookup of [
    registeredPowerupDefinitions,
    powerupOptionsByCode,
    powerupNamesByCode,
    powerupSlotDefinitions,
  ]) {
    lookup.clear();
  }
}

const builtInCodes: ReadonlySet<string> = new Set(Object.values(BuiltInPowerupCode));
export const isBuiltInPowerupCode = (code: string | null | undefined): code is BuiltInPowerupCode =>
  !!code && builtInCodes.has(code);

/** The definition, or only the options while none has registered. */
export const getPowerupDefinition = (code: string): PowerupDefinition | PowerupOptions | undefined =>
  registeredPowerupDefinitions.get(code) ?? powerupOptionsByCode.get(code);

/** A powerup that the registry does not know may have a Zib of its own. */
export const powerupHasPowerupZib = (code: string): boolean => getPowerupDefinition(code)?.hasPowerupZib !== false;
/** Only an explicit false keeps instances out. */
export const powerupCanShowInstancesInBacklinks = (code: string): boolean =>
  getPowerupDefinition(code)?.canShowInstancesInBacklinks !== false;
export const powerupAllowsImportFromArticle = (code: string) => getPowerupDefinition(code)?.allowImportFromArticle;
export const powerupDontAllowMergingInstances = (code: string) => getPowerupDefinition(code)?.dontAllowMergingInstances;
export const powerupDontDisplayBullet = (code: string) => getPowerupDefinition(code)?.dontDisplayBullet;
export const powerupHideTagByDefault = (code: string) => getPowerupDefinition(code)?.hideTagByDefault;
export const powerupOnlyProgrammaticTagging = (code: string) => getPowerupDefinition(code)?.onlyProgrammaticTagging;

/** Names a slot in the registry and in events: "t.s". Never part of a field path, where a dot separates. */
export const powerupSlotKey = (code: string, slotCode: string): string => `${code}.${slotCode}`;
/** Names a slot's value on a Zib: "t_s". */
export const powerupSlotStoreKey = (code: string, slotCode: string): string => `${code}_${slotCode}`;

export const isPowerupSlotHidden = (slotKey: string) => powerupSlotDefinitions.get(slotKey)?.hidden;
export const isPowerupSlotHiddenOnPowerupPage = (slotKey: string) =>
  powerupSlotDefinitions.get(slotKey)?.hideSlotOnPowerupPage === true;
export const enumPowerupSlotKeys = (): string[] =>
  [...powerupSlotDefinitions].filter(([, slot]) => slot.enumValues).map(([key]) => key);

/**
 * Whether the key of a stored slot value, or of its history, is this powerup's. Codes of plugins may hold "_", so the
 * longest registered code that the key begins with owns it.
 */
export function isStoredSlotKeyOfPowerup(code: string, storeKey: string): boolean {
  if (!storeKey.startsWith(`${code}_`)) return false;
  const isLongerOwner = (other: string) => other.length > code.length && storeKey.startsWith(`${other}_`);
  return ![...registeredPowerupDefinitions.keys(), ...powerupOptionsByCode.keys()].some(isLongerOwner);
}

export function parseStoredSlotKey(storeKey: string): { powerupCode: string; slotCode: string } | undefined {
  // The owner's code ends at a "_", so there are only a few to try, the longest first.
  for (let end = storeKey.lastIndexOf("_"); end > 0; end = storeKey.lastIndexOf("_", end - 1)) {
    const powerupCode = storeKey.slice(0, end);
    if (powerupNamesByCode.has(powerupCode)) return { powerupCode, slotCode: storeKey.slice(end + 1) };
  }
  return undefined;
}
