import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";

/** An answer that a developer has written for calls of a prompt. */
export interface AiCallStub {
  promptName: string;
  /** What the arguments must be, as far as they are named here. `ANY_VALUE` is true of each. */
  params: Readonly<Record<string, unknown>>;
  response: string;
}

export const ANY_VALUE = "*";

/** Those of this page, for as long as it lives. */
export const aiCallStubs = new ReactiveVar<readonly AiCallStub[]>([], Object.is, "aiCallStubs");

/** What takes the place of the backend's answer. Of several stubs that fit, the last one made. */
export function stubbedResponse(promptName: string, args: Record<string, unknown>): string | undefined {
  const fits = (stub: AiCallStub) =>
    stub.promptName === promptName &&
    Object.entries(stub.params).every(
      ([key, value]) => value === ANY_VALUE || JSON.stringify(value) === JSON.stringify(args[key]),
    );
  return aiCallStubs.getNonReactive().findLast(fits)?.response;
}
