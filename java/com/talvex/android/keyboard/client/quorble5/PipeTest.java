package com.talvex.android.keyboard.client.quorble5;

import com.talvex.android.apps.inputmethod.libs.trainingcache.halvoren.HalvorenNativePipe;
import java.nio.file.Path;
import java.util.List;
import java.util.concurrent.CountDownLatch;
import keyboard.logging.halvoren.HalvorenRuntime.HalvorenDecoderDiff;

/** The pipe that takes edits to the host's training cache. */
final class PipeTest {
  private static final int QUEUE = 50;

  /** Remembers what arrives. Edits wait until it is open. */
  private static final class Recorder extends HalvorenNativePipe {
    final StringBuffer arrived = new StringBuffer();
    final CountDownLatch open = new CountDownLatch(1);
    final CountDownLatch started = new CountDownLatch(1);
    boolean throwsOnce = false;

    @Override
    protected void logDecoderDiff(byte[] bytes) {
      started.countDown();
      await(open);
      if (throwsOnce) {
        throwsOnce = false;
        throw new IllegalStateException("as the test wants it");
      }
      Tests.expect("Halvoren", Thread.currentThread().getName(), "thread");
      try {
        arrived.append(HalvorenDecoderDiff.parseFrom(bytes).getInsertedText());
      } catch (java.io.IOException e) {
        throw new AssertionError(e);
      }
    }

    @Override
    protected void shutdownClient() {
      arrived.append("#");
    }
  }

  private static void await(CountDownLatch latch) {
    try {
      latch.await();
    } catch (InterruptedException e) {
      throw new AssertionError(e);
    }
  }

  private static Keyboard start(String folder, HalvorenNativePipe pipe) {
    Keyboard.startLibrary(Path.of(folder));
    Tests.expect(false, pipe.nativeInit(), "a pipe without a decoder");
    pipe.nativeInitIfNeeded();
    Keyboard keyboard = new Keyboard(List.of("en"), Path.of(folder));
    Tests.expect(true, pipe.nativeInit(), "a pipe for the decoder");
    keyboard.openField("so ");
    return keyboard;
  }

  /** What was queued when another pipe takes over still arrives, in order. */
  static void replacedPipeGetsEverything(String folder) throws Exception {
    Recorder pipe = new Recorder();
    Keyboard keyboard = start(folder, pipe);
    keyboard.type("abcdefgh");
    Recorder unneeded = new Recorder();
    unneeded.nativeInitIfNeeded();
    Recorder next = new Recorder();
    Thread replacing = new Thread(next::nativeInit);
    replacing.start();
    pipe.open.countDown();
    replacing.join();
    Tests.expect("abcdefgh", pipe.arrived.toString(), "edits");
    next.open.countDown();
    keyboard.type("i");
    start(folder, new Recorder());
    Tests.expect("", unneeded.arrived.toString(), "edits of a pipe that was not needed");
  }

  /** A pipe whose queue is full gets what is in it, then learns that no more will come. */
  static void fullPipeIsShutDown(String folder) throws Exception {
    Recorder pipe = new Recorder();
    Keyboard keyboard = start(folder, pipe);
    keyboard.type("a");
    await(pipe.started);
    String queued = "bcdefghijk".repeat(QUEUE / 10);
    keyboard.type(queued);
    new Thread(
            () -> {
              sleep(200);
              pipe.open.countDown();
            })
        .start();
    // There is no room for this one. The request for suggestions finds the pipe broken and waits for
    // its end.
    keyboard.type("l");
    Tests.expect("a" + queued + "#", pipe.arrived.toString(), "edits");
  }

  /** An exception breaks the pipe. What was queued arrives all the same. */
  static void throwingPipeIsShutDown(String folder) {
    Recorder pipe = new Recorder();
    pipe.throwsOnce = true;
    Keyboard keyboard = start(folder, pipe);
    keyboard.type("abc");
    pipe.open.countDown();
    while (pipe.arrived.length() < 2) sleep(1);
    keyboard.type("d");
    Tests.expect("bc#", pipe.arrived.toString(), "edits");
  }

  /** Nothing but a program's own threads keeps it running. */
  static void programEndsWithLivePipe(String folder) {
    Recorder pipe = new Recorder();
    start(folder, pipe).type("abc");
    await(pipe.started);
  }

  private static void sleep(int millis) {
    try {
      Thread.sleep(millis);
    } catch (InterruptedException e) {
      throw new AssertionError(e);
    }
  }

  private PipeTest() {}
}
