import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { service } from "#libs/shared/service.ts";

/** The phone around the screen for learning. */
// Filled in client/pages/phone/learning_on_phone.ts
export const learningPhone = service<{
  /** Has a server write down what was said. */
  transcribe?(recording: ZibObject): Promise<void>;
  goHome(): void;
  /** Something has worked that took its time. */
  vibrateSuccess(): void;
}>("learningPhone", { goHome() {}, vibrateSuccess() {} });
