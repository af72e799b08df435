/*
 * Walks through the phone onboarding twice: first in the preview that developers get from their
 * panel, then as a new user would on a mobile layout. Both tests share one backend, one
 * application and one page, started once beforehand. Their order matters, because the first
 * expects that no sign-in letter was ever asked for, and the second asks for some.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Application } from "../application.ts";
import { press } from "../press.ts";
import { reload } from "../reload.ts";
import { writtenPdf } from "../written_pdf.ts";
import { startSignedInApplication } from "./signed_in_application.ts";
import { TestBackend } from "./test_backend.ts";

let backend: TestBackend;
let application: Application;
let page: Page;
beforeAll(async () => {
  backend = await TestBackend.start();
  ({ application, page } = await startSignedInApplication(backend));
});
afterAll(async () => {
  // If starting failed, these variables are still undefined. The optional calls keep the cleanup
  // from adding a second error to the first.
  await application?.stop();
  await backend?.stop();
});

const button = (name: string) => page.getByRole("button", { name, exact: true });

test("developers see every page, and what they press there counts nothing", async () => {
  // Waits for a first entry before it reads the list, since allTextContents does not wait and
  // would return an empty array for a list that is still loading.
  const counted = async () => {
    await button("Usage events").click();
    await page.locator("#devtool-box-trackables li").first().waitFor();
    return page.locator("#devtool-box-trackables li").allTextContents();
  };
  await page.getByText("Write your first note").waitFor();
  await press(page, "Control+/", "Developer Panel");
  await page.getByRole("option", { name: "Developer Panel" }).click();
  const before = await counted();
  await button("Phone onboarding").click();
  await button("Show all pages").click();
  await page.getByText("5. Swipe demo").waitFor();
  await button("Email Me a Sign-In Link").click();
  await button("Phone").click();
  await page.keyboard.press("Alt+ArrowLeft");
  expect(await counted()).toEqual(before);
  expect(backend.calls("/auth/send_login_otp")).toEqual([]);
});

test("a letter that cannot be sent keeps nobody, and the PDF that somebody brings stands open at the end", async () => {
  await page.evaluate(() => {
    // The override has to be stored before the reload, and pushState changes the address without
    // loading it. The reload then starts the application with both in place.
    localStorage.setItem("cypressEnvironmentOverride", "mobile");
    history.pushState({}, "", "/mobile_onboarding_march");
  });
  await reload(page);
  await button("Continue").click();
  await button("Laptop").click();
  // One refusal only, so the second press of the same button gets through and the onboarding moves
  // on.
  backend.disturb("/auth/send_login_otp", { kind: "refuse", code: "needs-login", times: 1 });
  await button("Email Me a Sign-In Link").click();
  await page.getByText("Something went wrong. Please try again.").waitFor();
  await button("Email Me a Sign-In Link").click();
  await page.getByText("Your Study Headquarters").waitFor();

  await button("Continue").click();
  await button("Continue").click();
  await page.locator("[data-test=Pdf]").click();
  await button("Continue").click();
  await button("I have no GPA").click();
  await page.getByText("From Any PDF").waitFor();
  await button("Continue").click();
  await button("Continue").click();
  const buffer = await writtenPdf(["All about cells"]);
  await page.setInputFiles("[data-test=onboarding-pdf]", { name: "Cells.pdf", mimeType: "application/pdf", buffer });
  await page.getByText("Cells.pdf").waitFor();
  await button("Continue").click();
  await page.getByRole("banner").getByText("Cells").waitFor();
});
