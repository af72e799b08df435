/*
 * Runs `useAdminUserDetail` inside a React root, with the request mocked, and checks its result
 * step by step. `Probe` renders nothing and copies what the hook returned into `detail`, so the
 * checks read the latest render. The steps build on each other, as root and answers carry over.
 */
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { stubDocument } from "#client/ui/hooks/fake_document.ts";
import { useAdminUserDetail } from "./use_user_detail.ts";
import type { DetailSection } from "./user_record.ts";

/**
 * `vi.mock` is moved above the imports, so the function it hands out must be hoisted too.
 */
const ask = vi.hoisted(() => vi.fn());
vi.mock("../requests.ts", () => ({ adminPost: ask }));
vi.mock("#client/ui/popups/toast.ts", () => ({ toast: { error: vi.fn() } }));

let detail: ReturnType<typeof useAdminUserDetail>;

function Probe({ userId, section }: { userId: string; section: DetailSection }): null {
  detail = useAdminUserDetail(userId, section);
  return null;
}

test("only what was asked for last shows, only where it belongs, and a failure can be tried again", async () => {
  stubDocument();
  vi.spyOn(console, "error").mockImplementation(() => {});
  ask.mockImplementation(async (_, { userId, section }) => `${section} of ${userId}`);
  const root = createRoot(document.createElement("div"));
  const show = (userId: string, section: DetailSection) =>
    act(async () => root.render(<Probe userId={userId} section={section} />));

  await show("ada", "logs");
  // Both calls come from the same render, so only the hook's record of running requests can hold
  // the second one back.
  await act(async () => void (await Promise.all([detail.load(), detail.load()])));
  expect([detail.data, ask.mock.calls.length]).toEqual(["logs of ada", 1]);
  await show("grace", "logs");
  expect(detail.data).toBeUndefined();

  ask.mockRejectedValueOnce(new Error("offline"));
  await act(() => detail.load());
  expect([detail.data, detail.isLoading]).toEqual([undefined, false]);
  await act(() => detail.load());
  expect(detail.data).toBe("logs of grace");
  // Grace's answer has replaced Ada's, so Ada's must not show again without a new request.
  await show("ada", "logs");
  expect(detail.data).toBeUndefined();
  await act(async () => root.unmount());
});
