/*
 * Checks the rules for moving between pages and for naming them. The first two tests use made-up
 * flows and places, so they hold whatever pages are offered; the last two read the real
 * definitions and fail when pages are reordered in a way that breaks a position the code counts
 * on.
 */
import { expect, test } from "vitest";
import { copiesDownloadLink, getOnboardingPageKey, pageAfter } from "./onboarding_flow.ts";
import { march2026Onboarding, v2Onboarding } from "./onboarding_pages.tsx";

/**
 * Only the length of each list matters to pageAfter, so numbers do in place of pages.
 */
const flows = { general: { pages: [0, 1, 2, 3, 4] }, Notes: { pages: [0, 1] }, Pdf: { pages: [0] } };

test.each<[from: string, selected: string[], numPages: number, to: string]>([
  ["general 0", [], 1, "general 1"],
  ["general 1", [], 3, "general 4"],
  ["general 4", [], 1, "end"],
  ["general 4", ["Pdf", "Notes"], 1, "Pdf 0"],
  ["Pdf 0", ["Pdf", "Notes"], 1, "Notes 0"],
  ["Notes 0", ["Pdf", "Notes"], 1, "Notes 1"],
  ["Notes 1", ["Pdf", "Notes"], 1, "end"],
])("from %s with the topics %j, %i on: %s", (from, selected, numPages, to) => {
  // "general 1" with 3 on becomes { flow: null, flowProgress: 1 }, and 1 + 3 = 4 is still below
  // the five pages, hence "general 4".
  const [flow, flowProgress] = from.split(" ");
  const place = { flow: flow === "general" ? null : flow!, flowProgress: Number(flowProgress) };
  const next = pageAfter({ flows }, place, selected, numPages);
  expect(next ? `${next.flow ?? "general"} ${next.flowProgress}` : "end").toBe(to);
});

test("a page is counted under its own event, its name, or else its place", () => {
  const place = { flow: "Notes", flowProgress: 4 };
  expect(getOnboardingPageKey({ ...place, trackable: "SawIt", componentName: "Slide" })).toBe("SawIt");
  expect(getOnboardingPageKey({ ...place, componentName: "Slide" })).toBe("Slide");
  expect(getOnboardingPageKey(place)).toBe("Notes:4");
});

test("the link to the computer is copied where the slide says so", () => {
  for (const { flows } of [march2026Onboarding, v2Onboarding]) {
    // Flattens every flow into places, so that a match in a wrong flow would show up as an extra
    // name.
    const places = Object.entries(flows).flatMap(([flow, { pages }]) =>
      pages.map(({ componentName }, flowProgress) => ({ componentName, flow, flowProgress })),
    );
    expect(places.filter(copiesDownloadLink).map(({ componentName }) => componentName)).toEqual(["FreeSyncingSlide"]);
  }
});

test("who studies with a phone is not asked to begin on a computer", () => {
  const names = march2026Onboarding.flows.general!.pages.map(({ componentName }) => componentName);
  // The slide is at place 1. One on is 2, and three on is 4, which passes over both slides
  // between.
  const place = { flow: null, flowProgress: names.indexOf("DeviceChoiceSlide") };
  expect(names[pageAfter(march2026Onboarding, place, [])!.flowProgress]).toBe("StartOnComputerSlide");
  expect(names[pageAfter(march2026Onboarding, place, [], 3)!.flowProgress]).toBe("HigherGradesSlide");
});
