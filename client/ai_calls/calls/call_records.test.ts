/*
 * Records a call with the developer panel closed, then two overlapping ones with it open, and
 * compares what `aiCallRecords` holds.
 */
import { expect, test } from "vitest";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { aiCallRecords, recordAiCall } from "./call_records.ts";

test("calls are written down while a developer looks, without pictures", () => {
  const call = {
    promptName: "explain",
    payload: { imageUrls: [`data:${"x".repeat(1195)}`, "https://a.example/a.png"] },
  };
  recordAiCall(call)({ response: "It" });
  expect(aiCallRecords.getNonReactive()).toEqual([]);
  const settings = UserDataStore.devToolsOpen;
  Object.assign(settings, { get: () => true });
  const finish = recordAiCall(call);
  recordAiCall({ ...call, promptName: "later" });
  // The older call ends after the newer one began, so its changes must land in the second record
  // and leave the first in flight. `data:` and 1195 letters make the 1200 characters.
  finish({ response: "It", outcome: { status: "success" } });
  expect(aiCallRecords.getNonReactive()).toMatchObject([
    { promptName: "later", outcome: { status: "in-flight" } },
    { response: "It", payload: { imageUrls: ["[inline image: 1200 characters]", "https://a.example/a.png"] } },
  ]);
});
