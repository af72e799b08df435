import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { type ExamConfig, normalizeExamConfig } from "#client/records/exam_config.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { beforeZibsAreRemoved } from "../removal/clean_ups.ts";
import { parseDayText, startOfDay, toDayText } from "../todos/calendar_days.ts";
import { defineZibMethods } from "../zib/zib_object.ts";

export interface DeckExamData {
  examDateString: string;
  examDate: Date;
  /** From then on the cards are reviewed once more before the exam. */
  retrievabilityPeriodStartDate: Date;
  inRetrievabilityPeriod: boolean;
  isCollection: boolean;
  examConfig?: ExamConfig;
}

/** A deck can be learnt for an exam. */
export interface DeckExams {
  getExamDate(): Date | undefined;
  getDeckExamData(): DeckExamData | null;
  /** Nothing for a text that can't be read: answers must be saved all the same. */
  getExamConfig(): ExamConfig | undefined;
  getExamConfigOrThrow(): ExamConfig;
  /** The exam of a whole folder may have a name of its own. Empty for a deck without one. */
  getExamName(): string;
  /** Remembers when the exam was configured first. */
  setExamConfig(config: Partial<ExamConfig> | undefined): Promise<void>;
  /** The exam covers the sources of the deck, not what is in it. */
  isExamCollectionOfDocuments(): boolean;
  getExamProgressSnapshot(): Record<string, any> | undefined;
  setExamProgressSnapshot(snapshot: Record<string, any>): Promise<void>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends DeckExams {}
}

const { Deck } = BuiltInPowerupCode;
const slots = PowerupSlotCodes.Deck;
const { EXAM_PROGRESS_SNAPSHOT } = ZibFieldKeys;

defineZibMethods<DeckExams>(
  { write: ["setExamConfig"] },
  {
    getExamDate() {
      return parseDate(this.getPowerupProperty(Deck, slots.ExamSchedulerDate));
    },
    getDeckExamData() {
      const examDate = this.getExamDate();
      const start = parseDate(this.getPowerupProperty(Deck, slots.RetrievabilityPeriodStartDate));
      if (!examDate || !start) return null;
      const now = new Date(currentTimeMs());
      return {
        examDateString: this.getPowerupProperty(Deck, slots.ExamSchedulerDate)!,
        examDate,
        retrievabilityPeriodStartDate: start,
        inRetrievabilityPeriod: now >= start && startOfDay(examDate) >= startOfDay(now),
        isCollection: this.isExamCollectionOfDocuments(),
        examConfig: this.getExamConfig(),
      };
    },
    getExamConfig() {
      const examDate = this.getExamDate();
      if (!examDate || !this.getPowerupProperty(Deck, slots.ExamConfig)) return undefined;
      const config = this.getPowerupPropertyJSON(Deck, slots.ExamConfig);
      if (config && typeof config === "object" && !Array.isArray(config)) return normalizeExamConfig(config, examDate);
      console.error(`The exam configuration of ${this._id} can't be read`);
      return undefined;
    },
    getExamConfigOrThrow() {
      const config = this.getExamConfig();
      if (!config) throw new Error("Tried to get the exam config on a Zib that doesn't represent an exam");
      return config;
    },
    getExamName() {
      return this.getExamConfig()?.examName || this.getKeyAsString().trim();
    },
    setExamConfig(config) {
      const current = config && this.getExamConfig();
      const times = [config?.firstConfiguredAt, current?.firstConfiguredAt].filter(
        (time) => Number(time) > 0,
      ) as number[];
      // A configuration that does not say since when it exists is taken to be as old as its deck.
      const firstConfiguredAt = times.length > 0 ? Math.min(...times) : (current && this.createdAt) || currentTimeMs();
      const text = config && JSON.stringify({ ...config, firstConfiguredAt });
      return this.setPowerupPropertyAsEnum(Deck, slots.ExamConfig, text);
    },
    isExamCollectionOfDocuments() {
      return this.getPowerupPropertyBoolean(Deck, slots.ExamSchedulerCollection);
    },
    getExamProgressSnapshot() {
      return this[EXAM_PROGRESS_SNAPSHOT] ?? undefined;
    },
    setExamProgressSnapshot(snapshot) {
      // Each device works it out for itself. As an edit it would bring back an exam that another one has removed.
      return this.update({ [EXAM_PROGRESS_SNAPSHOT]: snapshot }, { dontAddToUndoRedo: true, isComputed: true });
    },
  },
);

beforeZibsAreRemoved(async (removed) => {
  const examIds = new Set(removed.filter((zib) => zib.getExamDate()).map(({ _id }) => _id));
  if (examIds.size === 0) return;
  await coreUserSettings.upcomingExams.set((exams) => exams.filter(({ zibId }) => !examIds.has(zibId)));
});

/** Without its time zone: an exam on the 21st is on the 21st wherever the user is by then. */
export const examDateText = (date: Date): string => `${toDayText(date)}T${date.toTimeString().slice(0, 8)}`;

/** A day alone means that day here, not in the time zone that the platform would take. */
function parseDate(text: string | undefined): Date | undefined {
  const date = parseDayText(text) ?? new Date(text ?? "");
  return Number.isNaN(date.getTime()) ? undefined : date;
}
