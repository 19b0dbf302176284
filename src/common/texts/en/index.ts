import { announcements } from "@/common/texts/en/announcements";
import { boards } from "@/common/texts/en/boards";
import { boardPage } from "@/common/texts/en/boardPage";
import { boardSide } from "@/common/texts/en/boardSide";
import { contacts } from "@/common/texts/en/contacts";
import { documentEditor } from "@/common/texts/en/documentEditor";
import { documents } from "@/common/texts/en/documents";
import { files } from "@/common/texts/en/files";
import { general } from "@/common/texts/en/general";
import { members } from "@/common/texts/en/members";
import { messageEditor } from "@/common/texts/en/messageEditor";
import { permissions } from "@/common/texts/en/permissions";
import { posts } from "@/common/texts/en/posts";
import { preview } from "@/common/texts/en/preview";
import { recent } from "@/common/texts/en/recent";
import { settings } from "@/common/texts/en/settings";
import { signIn } from "@/common/texts/en/signIn";
import { spaces } from "@/common/texts/en/spaces";
import { storage } from "@/common/texts/en/storage";
import { tasks } from "@/common/texts/en/tasks";
import { time } from "@/common/texts/en/time";
import { transfers } from "@/common/texts/en/transfers";
import { updates } from "@/common/texts/en/updates";
import { windows } from "@/common/texts/en/windows";
import type { Texts } from "@/common/texts/translator";

export const en: Texts = {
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
