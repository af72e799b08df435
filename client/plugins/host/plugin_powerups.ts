import { isBuiltInPowerupCode, type PowerupDefinition, registerPowerup } from "#client/model/powerups/registry.ts";
import { heavyWorkerReadyEvent } from "#client/storage/worker/heavy_worker_client.ts";
import { heavyWorkerFunctions } from "#client/storage/worker/heavy_worker_functions.ts";
import { demandRoom } from "./contributions.ts";

const registered = new Map<string, { pluginId: string; definition: PowerupDefinition }>();

/** A kind of notes that a plugin brings. Its code is stored on the notes: no plugin may take that of another, or one of ours. */
export function registerPluginPowerup(pluginId: string, definition: PowerupDefinition): void {
  const code = definition.POWERUP_CODE;
  const owner = registered.get(code)?.pluginId ?? pluginId;
  if (isBuiltInPowerupCode(code) || owner !== pluginId) throw new Error(`The powerup "${code}" is taken.`);
  if (!registered.has(code)) demandRoom(registered.values(), pluginId);
  if (registered.size === 0) heavyWorkerReadyEvent.addListener(tellWorker);
  registered.set(code, { pluginId, definition });
  registerPowerup(definition);
  void heavyWorkerFunctions.registerPowerupInWorker(definition);
}

/** Each new worker begins without them. */
function tellWorker(): void {
  for (const { definition } of registered.values()) void heavyWorkerFunctions.registerPowerupInWorker(definition);
}
