import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { isSignedOut } from "#client/settings/account/accounts.ts";
import { enableAIFeatures } from "#client/settings/ai_features.ts";
import { isBackendInReach } from "#client/storage/backend/backend_request.ts";

const { Document } = BuiltInPowerupCode;
const { FolderClassId, FolderClassName } = PowerupSlotCodes.Document;

/** The class that others attend too. Nothing for a course that is only the user's. Reactive. */
export const classIdOf = (course: ZibObject): string | undefined => course.getPowerupProperty(Document, FolderClassId);

/** As it was called when the user joined. Reactive. */
export const classNameOf = (course: ZibObject): string | undefined =>
  course.getPowerupProperty(Document, FolderClassName);

/** The same, where it can be given something now. Reactive. */
export const classToShareWith = (course: ZibObject): string | undefined =>
  isBackendInReach() && !isSignedOut() && enableAIFeatures() ? classIdOf(course) : undefined;
