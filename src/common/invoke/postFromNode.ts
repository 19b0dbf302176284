import axios, { type AxiosError } from "axios";
import type { PostForm, Reply } from "@/common/invoke/API";
import { TransportError } from "@/common/invoke/Error";

/** Node's own `fetch` gives up calls that take longer than five minutes. */
export const postFromNode: PostForm = async (address, body, limits) => {
  try {
    return (await axios.post<Reply>(address, body, { ...limits, responseType: "json", proxy: false })).data;
  } catch (error) {
    const { message, response } = error as AxiosError; // the error itself also holds the request, and in it the token
    throw new TransportError(message, response?.status, response?.data);
  }
};
