/** What was said and done, as the model of a voice session reads it. An exchange is one step: a turn of the student, or a reply. */
export type Exchange = ExchangeMessage[];

export interface ExchangeMessage {
  role: "user" | "model";
  parts: ExchangePart[];
}

export type ExchangePart =
  | { text: string }
  | { inlineData: { mimeType: "image/jpeg"; data: string } }
  | { functionCall: VoiceToolCall }
  | { functionResponse: { id: string; response: { output: string } | { error: string } } };

export interface VoiceToolCall {
  id: string;
  name: string;
  args: unknown;
}

export const studentSays = (...parts: ExchangePart[]): Exchange => [{ role: "user", parts }];

export function answerCall(exchange: Exchange, id: string, response: { output: string } | { error: string }): void {
  exchange.push({ role: "user", parts: [{ functionResponse: { id, response } }] });
}

/** A model refuses a conversation in which one of its calls has no answer. */
export function unansweredCalls(exchange: Exchange): VoiceToolCall[] {
  const parts = exchange.flatMap((message) => message.parts);
  const answered = new Set(parts.flatMap((part) => ("functionResponse" in part ? part.functionResponse.id : [])));
  return parts.flatMap((part) =>
    "functionCall" in part && !answered.has(part.functionCall.id) ? part.functionCall : [],
  );
}
