import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { defineZibMethods } from "../zib/zib_object.ts";

export interface CodeBlocks {
  getIsCode(): boolean;
  /** A new block looks like the last one that the user has set up. */
  setIsCode(isCode: boolean): Promise<void>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends CodeBlocks {}
}

/** What the user chose for the last block. The controls of code blocks write it. */
export const lastCodeBlock = {
  language: choice<string>("lastCodeBlockLanguage"),
  dontWrap: choice<boolean>("lastDontWrapCode"),
  dontBoundHeight: choice<boolean>("lastDontBoundHeight"),
};

function choice<T>(key: string) {
  return createSetting<T>({ key, syncType: SettingSyncType.Sync });
}

const { Code } = BuiltInPowerupCode;
const { DontBoundHeight, DontWrap, Language } = PowerupSlotCodes.Code;

defineZibMethods<CodeBlocks>(
  { write: ["setIsCode"] },
  {
    getIsCode() {
      return this.hasPowerup(Code);
    },
    async setIsCode(isCode) {
      if (isCode === this.getIsCode()) return;
      if (!isCode) return this.removePowerupByCode(Code);
      await this.addPowerupByCode(Code);
      const language = lastCodeBlock.language.getNonReactive();
      if (lastCodeBlock.dontBoundHeight.getNonReactive()) {
        await this.setPowerupPropertyAsEnum(Code, DontBoundHeight, "true");
      }
      if (lastCodeBlock.dontWrap.getNonReactive()) await this.setPowerupPropertyAsEnum(Code, DontWrap, "true");
      if (language) await this.setPowerupPropertyAsEnum(Code, Language, language);
    },
  },
);
