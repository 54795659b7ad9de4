package com.talvex.android.keyboard.client.quorble5;

import java.util.concurrent.atomic.AtomicInteger;

/**
 * Ordinary work for which the Java machine uses signals that also mean crashes. The program that
 * runs this registers the native.
 */
final class SignalsTest {
  private int[] numbers = {1};

  /** Does damage, as the caller of the program has agreed with it. */
  private static native void crash();

  public static void main(String[] arguments) throws InterruptedException {
    work();
    Thread other = new Thread(SignalsTest::work);
    other.start();
    other.join();
    if (arguments.length == 0) return;
    if (arguments[0].equals("main")) crash();
    Thread crashing = new Thread(SignalsTest::crash);
    crashing.start();
    crashing.join();
  }

  private static void work() {
    SignalsTest some = new SignalsTest();
    SignalsTest none = null;
    int nulls = 0;
    int divisions = 0;
    // Only compiled code leaves these checks to the processor.
    for (int i = 0; i < 20_200; ++i) nulls += caught(i < 20_000 ? some : none);
    for (int i = 0; i < 300_000; ++i) divisions += caughtDivision(i, i % 3);
    Tests.expect(200, nulls, "null checks");
    Tests.expect(100_000, divisions, "divisions by zero");
    AtomicInteger depth = new AtomicInteger();
    try {
      recurse(depth);
    } catch (StackOverflowError expected) {
      Tests.expect(true, depth.get() > 100, "recursion");
    }
  }

  private static int caught(SignalsTest test) {
    try {
      return test.numbers.length - 1;
    } catch (NullPointerException e) {
      return 1;
    }
  }

  private static int caughtDivision(int a, int b) {
    try {
      return a / b < 0 ? 1 : 0;
    } catch (ArithmeticException e) {
      return 1;
    }
  }

  private static int recurse(AtomicInteger depth) {
    depth.incrementAndGet();
    return recurse(depth) + 1;
  }

  private SignalsTest() {}
}
