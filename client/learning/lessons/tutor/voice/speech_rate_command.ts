import { tutorVoice } from "#client/ai_agent/needs.ts";
import type { RoutedTurn } from "#client/ai_agent/voice/voice_agent_session.ts";
import { playbackSpeedOptions } from "#client/ui/controls/sound_controls.tsx";

const USUAL = /^(?:normal|regular|default|usual) (?:speed|pace)$/;
const FACTOR =
  /^(?:(?:speak|talk|read|go|play|set (?:the )?speed to|speed)(?: at)? )?(\d(?:\.\d+)?) ?(?:x|×|times)(?: speed)?$/;
const SPEED = /^speed (\d(?:\.\d+)?)$/;
const FARTHEST = 0.125;

/** How fast the tutor is asked to speak. Nothing when somebody speaks of something else, or of a speed that it has not. */
export function parseSpeechRateCommand(utterance: string): number | undefined {
  const text = utterance
    .trim()
    .toLowerCase()
    .replace(/[.!?]+$/, "");
  if (USUAL.test(text)) return 1;
  const wanted = Number((FACTOR.exec(text) ?? SPEED.exec(text))?.[1]);
  // Of two that are as near, the slower one stands first.
  return playbackSpeedOptions.find((rate) => Math.abs(rate - wanted) <= FARTHEST);
}

/** `isAsked`: the tutor waits for an answer, and "2x" may be one. */
export function runSpeechRateCommand(utterance: string, { isAsked }: { isAsked: boolean }): RoutedTurn | undefined {
  if (isAsked && !/\b(?:speed|speak|talk|read|go|play|pace)\b/i.test(utterance)) return undefined;
  const rate = parseSpeechRateCommand(utterance);
  if (rate === undefined) return undefined;
  tutorVoice().setRate(rate);
  return { note: `It speaks at ${rate}x now.` };
}
