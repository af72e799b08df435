/*
 * Adds code-block behaviour to Zibs through defineZibMethods. A line is code as long as it carries
 * one powerup, and its look is kept in three slots of that powerup, written as text. Each look
 * that is chosen through setCodeLook is also remembered in synced settings, and setIsCode copies
 * those settings into the slots of a line that has just become code.
 */
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { defineZibMethods } from "../zib/zib_object.ts";

export interface CodeBlocks {
  getIsCode(): boolean;
  /** A new block looks like the last one that the user has set up. */
  setIsCode(isCode: boolean): Promise<void>;
  getCodeLook(): CodeLook;
  /** The next block begins like this. */
  setCodeLook(look: Partial<CodeLook>): Promise<void>;
}

export interface CodeLook {
  /** "" for none. */
  language: string;
  /** Long rows go on to the right. */
  dontWrap: boolean;
  /** A long block is shown whole. */
  dontBoundHeight: boolean;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends CodeBlocks {}
}

/** What the user chose for the last block. */
const lastCodeBlock = {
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
  { write: ["setIsCode", "setCodeLook"] },
  {
    getIsCode() {
      return this.hasPowerup(Code);
    },
    getCodeLook() {
      const isOn = (slot: string) => this.getPowerupPropertyBoolean(Code, slot);
      const language = this.getPowerupProperty(Code, Language) ?? "";
      return { language, dontWrap: isOn(DontWrap), dontBoundHeight: isOn(DontBoundHeight) };
    },
    // Only the named fields are written. { dontWrap: true } leaves the language and the height
    // alone, both on the block and in the settings.
    async setCodeLook({ language, dontWrap, dontBoundHeight }) {
      // Never cleared: with its last slot the block would end.
      const write = (slot: string, value: string | boolean) => this.setPowerupPropertyAsEnum(Code, slot, String(value));
      if (language !== undefined) {
        await write(Language, language);
        // An empty language is written to the slot as "" but remembered as undefined, so the next
        // block gets no Language slot at all.
        lastCodeBlock.language.set(language || undefined);
      }
      if (dontWrap !== undefined) {
        await write(DontWrap, dontWrap);
        lastCodeBlock.dontWrap.set(dontWrap);
      }
      if (dontBoundHeight !== undefined) {
        await write(DontBoundHeight, dontBoundHeight);
        lastCodeBlock.dontBoundHeight.set(dontBoundHeight);
      }
    },
    async setIsCode(isCode) {
      // Without this, a repeated call with true would write the remembered look over the one the
      // block already has.
      if (isCode === this.getIsCode()) return;
      if (!isCode) return this.removePowerupByCode(Code);
      await this.addPowerupByCode(Code);
      const language = lastCodeBlock.language.getNonReactive();
      // A remembered false and no memory at all are treated alike: the slot is not written. The
      // slots are set directly and not through setCodeLook, so the settings are not written a
      // second time.
      if (lastCodeBlock.dontBoundHeight.getNonReactive()) {
        await this.setPowerupPropertyAsEnum(Code, DontBoundHeight, "true");
      }
      if (lastCodeBlock.dontWrap.getNonReactive()) await this.setPowerupPropertyAsEnum(Code, DontWrap, "true");
      if (language) await this.setPowerupPropertyAsEnum(Code, Language, language);
    },
  },
);
