import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { SchedulerConfig } from "#client/records/scheduler_fields.ts";
import { service } from "#libs/shared/service.ts";
import type { CardBurden } from "./scheduling/card_burden.ts";
import type { NextDate, ScheduleRequest } from "./scheduling/schedule_request.ts";

/** A scheduler that a running plugin brings, with what the user can set about it. */
export interface PluginScheduler {
  pluginId: string;
  name: string;
  parameters: Readonly<Record<string, { defaultValue?: unknown; description?: string }>>;
}

/** Schedulers that plugins bring. Nothing when the plugin is not there: then the built-in one stands in. */
// Filled in client/cards/scheduling/schedulers_of_windows.ts
// Filled in client/start/feature_places/plugin_places.ts
export const pluginSchedulers = service<{
  /** Reactive. They are offered beside the built-in ones. */
  registered?(): readonly PluginScheduler[];
  getNextSpacingInfo(
    request: ScheduleRequest & { scheduler: SchedulerConfig; cardId: string; zibId: string },
  ): Promise<NextDate | undefined>;
}>("pluginSchedulers", { getNextSpacingInfo: async () => undefined });

/** The plan for an exam, which also knows daily limits and content to come. Without it the cards are simply played through. */
// Filled in client/cards/provide_cards.ts
export const examSimulation = service<{ burdenOf(deck: ZibObject): Promise<CardBurden | undefined> }>(
  "examSimulation",
  {
    burdenOf: async () => undefined,
  },
);

/** Documents of a project that will still bring cards while they are being learnt from, once the wishes are fulfilled. */
// Filled in client/start/feature_places/course_tools.ts
export const contentToCome = service<{
  countCards(project: ZibObject, wishes?: readonly ContentWish[]): Promise<number>;
}>("contentToCome", {
  countCards: async () => 0,
});

/** A period of guided study, and the points that are earned by learning. */
// Filled in client/courses/provide_courses.ts
export const studySession = service<{
  /** Reactive. Nothing while the user studies without one. */
  current(): { id: string; knowledgeBaseId: string } | undefined;
  /** A line of what was done in the running session. */
  appendActivity(text: string, details: Readonly<Record<string, unknown>>): void;
  awardXP(count?: number): void;
  /** One point, with a star that rises from the answer towards the points of the day. */
  awardXPFromAnswer(answer: Element | null): Promise<void>;
}>("studySession", {
  current: () => undefined,
  appendActivity() {},
  awardXP() {},
  awardXPFromAnswer: async () => {},
});

/** That a file, or one section of it, is to be learnt for an exam or left out. */
export interface ContentWish {
  sourceId: string;
  sectionId?: string;
  isLeftOut: boolean;
}
