/** What comes before a slide is there, in its order, with the seconds that it takes as a rule. */
const expectedSeconds = { pages: 8, plan: 20, slides: 12, figures: 15 };
export type WaitStage = keyof typeof expectedSeconds;
const stages = Object.keys(expectedSeconds) as WaitStage[];
/** The first slide of a lesson says little. */
const INTRO_SECONDS = 3;

/**
 * How much of a wait is over, in per cent. Each stage fills most of its share in its expected time, and then creeps towards the rest
 * without reaching it.
 */
export class WaitTimer {
  private stage?: WaitStage;
  private from = 0;
  private startedAt = 0;
  private shown = 0;

  constructor(private readonly isIntro: boolean) {}

  percentageAt(stage: WaitStage, now: number): number {
    if (stage !== this.stage) Object.assign(this, { stage, from: this.shown, startedAt: now });
    const secondsOf = (each: WaitStage) => (this.isIntro && each === "slides" ? INTRO_SECONDS : expectedSeconds[each]);
    const ahead = stages.slice(stages.indexOf(stage)).reduce((sum, each) => sum + secondsOf(each), 0);
    const share = ((100 - this.from) * secondsOf(stage)) / ahead;
    const over = (now - this.startedAt) / 1000 / secondsOf(stage);
    const part = over <= 1 ? 0.85 * over : 0.85 + 0.15 * (1 - Math.exp((1 - over) / 3));
    this.shown = Math.max(this.shown, this.from + share * part);
    return this.shown;
  }
}
