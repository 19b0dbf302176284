/*
 * Merges the traditional-Chinese tables into one, which `loadTexts` imports on demand and turns
 * into a map for lookups. A table takes effect only once it is both imported and spread here.
 */
import { announcements } from "@/common/texts/zh-TW/announcements";
import { boards } from "@/common/texts/zh-TW/boards";
import { boardPage } from "@/common/texts/zh-TW/boardPage";
import { boardSide } from "@/common/texts/zh-TW/boardSide";
import { contacts } from "@/common/texts/zh-TW/contacts";
import { documentEditor } from "@/common/texts/zh-TW/documentEditor";
import { documents } from "@/common/texts/zh-TW/documents";
import { files } from "@/common/texts/zh-TW/files";
import { general } from "@/common/texts/zh-TW/general";
import { members } from "@/common/texts/zh-TW/members";
import { messageEditor } from "@/common/texts/zh-TW/messageEditor";
import { permissions } from "@/common/texts/zh-TW/permissions";
import { posts } from "@/common/texts/zh-TW/posts";
import { preview } from "@/common/texts/zh-TW/preview";
import { recent } from "@/common/texts/zh-TW/recent";
import { settings } from "@/common/texts/zh-TW/settings";
import { signIn } from "@/common/texts/zh-TW/signIn";
import { spaces } from "@/common/texts/zh-TW/spaces";
import { storage } from "@/common/texts/zh-TW/storage";
import { tasks } from "@/common/texts/zh-TW/tasks";
import { time } from "@/common/texts/zh-TW/time";
import { transfers } from "@/common/texts/zh-TW/transfers";
import { updates } from "@/common/texts/zh-TW/updates";
import { windows } from "@/common/texts/zh-TW/windows";
import type { Texts } from "@/common/texts/translator";

/**
 * The order matters only for a key that stands in two tables: the later spread wins, without a
 * type error. The test for repeated keys reads the English tables. `Texts` widens the keys to any
 * string, so the English tables take their key types from the single files and not from this
 * object.
 */
export const zhTW: Texts = {
  ...announcements,
  ...boards,
  ...boardPage,
  ...boardSide,
  ...contacts,
  ...documentEditor,
  ...documents,
  ...files,
  ...general,
  ...members,
  ...messageEditor,
  ...permissions,
  ...posts,
  ...preview,
  ...recent,
  ...settings,
  ...signIn,
  ...spaces,
  ...storage,
  ...tasks,
  ...time,
  ...transfers,
  ...updates,
  ...windows,
};
