/*
 * Opens the dialog for joining a class, once for an ordinary course and once for a private one,
 * and compares the course names it was given. Nothing is rendered: the props are read from the
 * element passed to the popup.
 */
import type { ReactElement } from "react";
import { expect, test, vi } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { openJoinClass } from "./join_class.tsx";

// Replaces the popup host, so that the element can be picked up from the recorded calls.
vi.mock("#client/ui/popups/popup_hosts.ts", () => ({ closePopup: vi.fn(), setPopupContent: vi.fn() }));

test("the server is asked for classes with the name of a course, unless that is private", async () => {
  registerBuiltInPowerups([]);
  const secret = { [ZibFieldKeys.APPLIED_POWERUPS]: { [BuiltInPowerupCode.SuperPrivate]: { v: true } } };
  const zib = await openOutline("Biology\nTherapy", { Therapy: secret });
  const askedFor = (course: string) => {
    openJoinClass(zib(course));
    // The last call belongs to the course opened just above.
    return (vi.mocked(setPopupContent).mock.lastCall![0] as ReactElement<{ courseName: string }>).props.courseName;
  };
  expect(["Biology", "Therapy"].map(askedFor)).toEqual(["Biology", ""]);
});
