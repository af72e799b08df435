import { z } from "zod";
import type { pluginSchedulers } from "#client/cards/needs.ts";
import { NextTimeExplanationType } from "#client/records/card_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { orAfter } from "#client/runtime/waiting/sleep.ts";
import { contributionPoints } from "./contributions.ts";
import { getInstalledPlugins } from "./installed_plugins.ts";

const LONGEST_ANSWER_MS = 5000;

/** No date lies behind it: a card with such a time could not be shown any more. */
const LATEST_DATE = 8.64e15;

const nextDate = z.object({
  nextDate: z.number().positive().max(LATEST_DATE),
  pluginData: z.unknown().optional(),
  explanation: z.string().max(1000).optional(),
});

/** Fails when a plugin that is there doesn't answer in time, or with no date: then the card stays as it is. */
export const askSchedulerOfPlugin: ReturnType<typeof pluginSchedulers>["getNextSpacingInfo"] = async (request) => {
  const { scheduler, history, cardId, zibId } = request;
  const { pluginId } = scheduler;
  const isThere = Tracker.nonreactive(() => getInstalledPlugins())[pluginId ?? ""]?.enabled;
  if (!isThere) return undefined;
  try {
    // The stored record has methods, which no message takes along.
    const question = JSON.parse(JSON.stringify({ scheduler, history, cardId, zibId }));
    const asking = untilRegistered(pluginId!).then(({ widgetInstance }) => widgetInstance.call("scheduler", question));
    const answer = await orAfter(LONGEST_ANSWER_MS, asking, () => {
      throw new Error("The scheduler of a plugin has not answered");
    });
    const { explanation, ...result } = nextDate.parse(answer);
    const { NormalRepetition } = NextTimeExplanationType;
    return { ...result, explanation: explanation ? { type: NormalRepetition, text: explanation } : undefined };
  } catch (error) {
    // For whoever writes the plugin.
    console.warn(`The scheduler of the plugin ${pluginId} gave no date:`, error);
    throw error;
  }
};

/** Their pages could not be loaded in time, as without the internet. Nobody waits for them again until they are there. */
const missing = new Set<string>();

/** At a start, cards may be answered before the plugin is there. */
function untilRegistered(pluginId: string) {
  return new Promise<ReturnType<typeof contributionPoints.Scheduler.getAll>[number]>((resolve, reject) => {
    const waiting = Tracker.autorun((computation) => {
      const found = contributionPoints.Scheduler.getAll().find((each) => each.pluginId === pluginId);
      if (!found) return;
      missing.delete(pluginId);
      computation.stop();
      resolve(found);
    }, "untilRegistered");
    const giveUp = () => {
      if (waiting.stopped) return;
      waiting.stop();
      missing.add(pluginId);
      reject(new Error("It has registered no scheduler"));
    };
    if (missing.has(pluginId)) giveUp();
    else setTimeout(giveUp, LONGEST_ANSWER_MS);
  });
}
